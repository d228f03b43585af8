import path from 'node:path'
import type { Plugin } from 'vite'
import { ROOT } from '../setup/own-node.mjs'
import { bundleModuleForPages } from './module-for-pages.ts'

const FILE = 'runtime/hosted/hosted_project.js'

/** Puts the codec of shared projects beside the page, which would else have it in its first script. */
export function projectCodec(): Plugin {
  let built: Promise<Uint8Array> | undefined
  const build = (): Promise<Uint8Array> =>
    (built ??= bundleModuleForPages(path.join(ROOT, 'packages/project-codec/src/page-module.ts')))
  return {
    name: 'project-codec',
    async generateBundle() {
      this.emitFile({ type: 'asset', fileName: FILE, source: await build() })
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        if ((request.url ?? '').replace(/\?.*/, '') !== `/${FILE}`) return next()
        response.setHeader('Content-Type', 'text/javascript')
        build().then((code) => response.end(code), next)
      })
    },
  }
}
