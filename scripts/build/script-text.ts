import { rolldown, type Plugin } from 'rolldown'

const SUFFIX = '?script'

/**
 * `import text from './some-file.ts?script'` gives that file, bundled with all it imports, as script text that
 * declares `exported`, an object with the file's exports. For code that the shell puts into pages. Works in
 * Rolldown and in Vite.
 */
export function scriptText(): Plugin {
  return {
    name: 'script-text',
    async resolveId(source, importer) {
      if (!source.endsWith(SUFFIX)) return null
      const resolved = await this.resolve(source.slice(0, -SUFFIX.length), importer, { skipSelf: true })
      return resolved && resolved.id + SUFFIX
    },
    async load(id) {
      if (!id.endsWith(SUFFIX)) return null
      const { code, files } = await bundleScript(id.slice(0, -SUFFIX.length))
      for (const file of files) this.addWatchFile(file)
      return { code, moduleType: 'js' }
    },
  }
}

/** A module whose default export is that text, and the files that it was made of. */
export async function bundleScript(file: string): Promise<{ code: string; files: string[] }> {
  const bundle = await rolldown({ input: file, logLevel: 'warn' })
  try {
    // Every document reads these before its own scripts. Names stay, for the sake of stack traces.
    const minify = { mangle: false }
    const { output } = await bundle.generate({ format: 'iife', name: 'exported', exports: 'named', minify })
    return { code: `export default ${JSON.stringify(output[0].code)}`, files: await bundle.watchFiles }
  } finally {
    await bundle.close()
  }
}
