import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Plugin } from 'rolldown'

/** What sources find by `import.meta.resolve('….wasm')` among the packages lies beside the bundle. */
export function wasmFiles(): Plugin {
  return {
    name: 'wasm-files',
    async transform(code, importer) {
      const [call, source = ''] = RESOLVED_WASM.exec(code) ?? []
      if (call === undefined) return null
      const file = (await this.resolve(source, importer))!.id
      const reference = this.emitFile({ type: 'asset', name: path.basename(file), source: await readFile(file) })
      return { code: code.replace(call, `import.meta.ROLLUP_FILE_URL_${reference}`), map: null }
    },
  }
}

const RESOLVED_WASM = /import\.meta\.resolve\(["']([^"']+\.wasm)["']\)/
