import type { HtmlTagDescriptor, Plugin, Rolldown } from 'vite'

/**
 * Names the page's first files ahead of its inline script, which waits for the storage; and the texts of each language,
 * so that this script can ask for the right ones before the page's code has run.
 */
export function earlyLinks(): Plugin {
  return {
    name: 'early-links',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler: (_html, { bundle = {} }) =>
        Object.values(bundle).flatMap((file) => (file.type === 'chunk' ? linksTo(file) : [])),
    },
  }
}

function linksTo({ isEntry, fileName, facadeModuleId, viteMetadata }: Rolldown.OutputChunk): HtmlTagDescriptor[] {
  const language = CATALOG.exec(facadeModuleId ?? '')?.[1]
  if (language) return [link(fileName, { 'data-texts': language })]
  if (!isEntry) return []
  const styles = [...(viteMetadata?.importedCss ?? [])]
  return [
    link(fileName, { rel: 'modulepreload' }),
    ...styles.map((style) => link(style, { rel: 'preload', as: 'style', crossorigin: true })),
  ]
}

function link(fileName: string, attributes: HtmlTagDescriptor['attrs']): HtmlTagDescriptor {
  return { tag: 'link', attrs: { ...attributes, href: `/${fileName}` }, injectTo: 'head-prepend' }
}

const CATALOG = /\/locales\/desktop\/([a-z]{2}-[A-Z]{2})\.ts$/
