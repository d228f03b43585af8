import type { Plugin } from 'vite'

/** Tells the page where the texts of each language are, so that it can ask for its own before its code has run. */
export function textLinks(): Plugin {
  return {
    name: 'text-links',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler: (_html, { bundle = {} }) =>
        Object.values(bundle).flatMap((file) => {
          const language = file.type === 'chunk' && CATALOG.exec(file.facadeModuleId ?? '')?.[1]
          if (!language) return []
          return { tag: 'link', attrs: { 'data-texts': language, href: `/${file.fileName}` }, injectTo: 'head-prepend' }
        }),
    },
  }
}

const CATALOG = /\/locales\/desktop\/([a-z]{2}-[A-Z]{2})\.ts$/
