import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { rolldown, type InputOptions, type Plugin, type RolldownOutput } from 'rolldown'
import { asciiCode } from './ascii-code.ts'
import { builtinModules } from './builtin-modules.ts'
import { libraryMessages } from './library-messages.ts'
import { PRODUCT_MAPPING_GROUPS, productMappingInventory } from './product-mapping.ts'
import { scriptText } from './script-text.ts'

/**
 * Bundles what runs in Node; `inputs` are files by the names of their bundles. What the sources import only when they
 * need it (most of the shell, while the engine starts) gets chunks of its own.
 */
export async function bundleForNode(
  inputs: Record<string, string>,
  outputFolder: string,
  { external = [], sourcemap = true }: Pick<InputOptions, 'external'> & { sourcemap?: boolean } = {},
): Promise<RolldownOutput> {
  const bundle = await rolldown({
    input: inputs,
    external,
    platform: 'node',
    plugins: [scriptText(), setUpInPlace, productMappingInventory, libraryMessages(), builtinModules(), asciiCode()],
    logLevel: 'warn',
  })
  try {
    return await bundle.write({
      dir: outputFolder,
      format: 'esm',
      sourcemap,
      entryFileNames: '[name].js',
      chunkFileNames: 'chunks/[name]-[hash].js',
      codeSplitting: { groups: PRODUCT_MAPPING_GROUPS },
    })
  } finally {
    await bundle.close()
  }
}

/** The set-up finds the repository by its own place in it, so it is left there. */
const setUpInPlace: Plugin = {
  name: 'set-up-in-place',
  resolveId: (source, importer) =>
    importer && /\/setup\/[\w-]+\.mjs$/.test(source)
      ? { id: pathToFileURL(path.resolve(path.dirname(importer), source)).href, external: true }
      : null,
}
