import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { OfficeRuntimeAssets } from '@quillstead/quilloffice/contracts/assets'
import type { Plugin } from 'vite'
import { ROOT } from '../setup/own-node.mjs'
import { bundleModuleForPages } from './module-for-pages.ts'

/**
 * Puts the engine beside the page, in a folder that is named by its content. The page knows where from
 * `import.meta.env.OFFICE_RUNTIME_ASSETS`.
 */
export function officeEngine(): Plugin {
  const engine = buildEngine()
  // Whoever needs it hears of a failure.
  engine.catch(() => {})
  return {
    name: 'office-engine',
    async config() {
      return { define: { 'import.meta.env.OFFICE_RUNTIME_ASSETS': JSON.stringify((await engine).assets) } }
    },
    async generateBundle() {
      for (const [fileName, source] of (await engine).files) this.emitFile({ type: 'asset', fileName, source })
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const answer = async (): Promise<void> => {
          const file = (await engine).files.get((request.url ?? '').replace(/^\/|\?.*/g, ''))
          if (!file) return next()
          response.setHeader('Content-Type', request.url!.includes('.wasm') ? 'application/wasm' : 'text/javascript')
          response.end(file)
        }
        answer().catch(next)
      })
    },
  }
}

interface BuiltEngine {
  assets: OfficeRuntimeAssets
  files: ReadonlyMap<string, Uint8Array>
}

const SOURCE = path.join(ROOT, 'platform/office-engine')
const MODULES = {
  kernel: fileURLToPath(import.meta.resolve('@resvg/resvg-wasm/index_bg.wasm')),
  raster: path.join(SOURCE, 'raster/raster.wasm'),
  text: path.join(SOURCE, 'text/text.wasm'),
}

async function buildEngine(): Promise<BuiltEngine> {
  const names = ['kernel', 'raster', 'text'] as const
  const [entry, ...modules] = await Promise.all([
    bundleModuleForPages(path.join(SOURCE, 'index.ts')),
    ...names.map((name) => readFile(MODULES[name])),
  ])
  const digests = [entry, ...modules].map(digestOf)
  const folder = `quilloffice/${digestOf(digests.join(' '))}`
  const files = new Map<string, Uint8Array>([[`${folder}/index.js`, entry]])
  const code = names.map((name, index) => {
    const url = `${folder}/runtime/${name}.wasm`
    files.set(url, modules[index]!)
    return [name, { url, sha256: digests[index + 1]!, bytes: modules[index]!.length }]
  })
  return {
    files,
    assets: { entry: `${folder}/index.js`, code: Object.fromEntries(code) as OfficeRuntimeAssets['code'] },
  }
}

function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}
