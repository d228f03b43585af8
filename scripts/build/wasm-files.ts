/*
 * Rewrites a module's reference to a `.wasm` file while bundling, so that it points at a copy
 * emitted as an asset. The bundler fills in the final address of that asset.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Plugin } from 'rolldown'

/**
 * What sources find by `import.meta.resolve('….wasm')` among the packages, or by `new URL('….wasm', import.meta.url)` beside
 * themselves, lies beside the bundle.
 */
export function wasmFiles(): Plugin {
  return {
    name: 'wasm-files',
    async transform(code, importer) {
      const [call, inPackage, beside = ''] = RESOLVED_WASM.exec(code) ?? []
      if (call === undefined) return null
      const file = inPackage
        ? (await this.resolve(inPackage, importer))!.id
        : path.resolve(path.dirname(importer), beside)
      const reference = this.emitFile({ type: 'asset', name: path.basename(file), source: await readFile(file) })
      const address = `import.meta.ROLLUP_FILE_URL_${reference}`
      // `import.meta.resolve` gives a string and `new URL` an object, so the address is wrapped
      // again only for the second form.
      return { code: code.replace(call, inPackage ? address : `new URL(${address})`), map: null }
    },
  }
}

const RESOLVED_WASM =
  /import\.meta\.resolve\(["']([^"']+\.wasm)["']\)|new URL\(["']([^"']+\.wasm)["'],\s*import\.meta\.url\)/
