/*
 * Prepares the script texts before tests load the sources. It searches the source files for
 * imports that end in the script suffix, turns each into the absolute path of its script, and
 * bundles every script once into the place where the resolve hook in `source-loading.mjs` will
 * look for it.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { bundleScript } from '../build/script-text.ts'
import { readImports } from '../lint/read-imports.ts'
import { sourceFiles } from '../lint/source-files.ts'
import { ROOT } from '../setup/own-node.mjs'
import { SCRIPT_SUFFIX, scriptTextOf } from './source-loading.mjs'

/** Bundles what the shell's sources import as script text, since Node can't do so while it loads them. */
export async function setup(): Promise<void> {
  const importers = sourceFiles(ROOT, 'shell', 'platform', 'tests')
  const scripts = await Promise.all(importers.map(scriptsImportedBy))
  // Several importers may name one script. Their absolute paths are equal, so the set keeps two
  // writes from racing for one file.
  await Promise.all([...new Set(scripts.flat())].map(writeScriptText))
}

async function scriptsImportedBy(importer: string): Promise<string[]> {
  const source = await readFile(path.join(ROOT, importer), 'utf8')
  if (!source.includes(SCRIPT_SUFFIX)) return []
  // In `shell/a/b.ts`, `./c.ts?script` becomes `shell/a/c.ts` below the root.
  return readImports(importer, source)
    .filter(({ specifier }) => specifier.endsWith(SCRIPT_SUFFIX))
    .map(({ specifier }) => path.join(ROOT, path.dirname(importer), specifier.slice(0, -SCRIPT_SUFFIX.length)))
}

async function writeScriptText(script: string): Promise<void> {
  const { code } = await bundleScript(script)
  const file = scriptTextOf(script)
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(file, code)
}
