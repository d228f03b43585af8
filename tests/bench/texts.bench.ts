/*
 * Measures two costs of the text catalog: finding a text while the application runs, and checking
 * typed keys when components are compiled. Each is set beside a simpler way of doing the same, a
 * plain walk through the object and keys of type string. Both draw on the keys of the English
 * catalog, gathered once when the module loads.
 */
import { execFile } from 'node:child_process'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { MESSAGE_CATALOGS } from '../../renderer/locales/desktop/catalogs.ts'
import { resolveText } from '../../renderer/locales/resolve-text.ts'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

const CATALOG = MESSAGE_CATALOGS['en-US']
const KEYS = keysBelow(CATALOG)

export default async function (measure: Measure) {
  const translate = await makeTranslator()
  await measure({
    name: '10,000 lookups of texts',
    run: () => lookUp(translate),
    peer: { name: 'plain walks through the catalog', run: () => lookUp(walk) },
    limit: { ratio: 6 },
  })

  const projects = path.join(ROOT, 'node_modules/.cache/bench/text-keys')
  // Counted from a project folder: five steps up from text-keys/typed lead past node_modules to
  // the root. Moving the projects to another depth breaks this path and the one in their
  // tsconfig.json.
  const keyType = "import('../../../../../renderer/locales/message-keys.ts').MessageKey"
  await writeProject(path.join(projects, 'typed'), keyType)
  await writeProject(path.join(projects, 'plain'), 'string')
  await measure({
    name: 'Type check of 300 components with typed text keys',
    run: () => checkTypes(path.join(projects, 'typed')),
    peer: { name: 'with any text as key', run: () => checkTypes(path.join(projects, 'plain')) },
    rounds: 3,
    limit: { ratio: 1.4 },
  })
  await rm(projects, { recursive: true })
}

/** As in the application's pages: the builds for Node check and count much more. */
async function makeTranslator(): Promise<(key: string) => string> {
  // Set before the import below, because a module may read it while loading.
  process.env['NODE_ENV'] = 'production'
  const build = path.join(ROOT, 'node_modules/vue-i18n/dist/vue-i18n.esm-browser.prod.js')
  const { createI18n } = (await import(pathToFileURL(build).href)) as typeof import('vue-i18n')
  const messages = { 'en-US': { ...CATALOG } }
  return createI18n({ legacy: false, locale: 'en-US', messages, messageResolver: resolveText }).global.t
}

function walk(key: string): unknown {
  // Works only for keys that exist, as those in KEYS do; a missing step in the middle would throw.
  return key.split('.').reduce<unknown>((node, step) => (node as Record<string, unknown>)[step], CATALOG)
}

function lookUp(find: (key: string) => unknown): void {
  // Starts again from the first key when the catalog has fewer than 10,000.
  for (let count = 0; count < 10_000; count++) find(KEYS[count % KEYS.length]!)
}

async function writeProject(folder: string, keyType: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  const compilerOptions = { lib: ['ESNext', 'DOM'] }
  const options = { extends: '../../../../../tsconfig.base.json', compilerOptions, include: ['.'] }
  await writeFile(path.join(folder, 'tsconfig.json'), JSON.stringify(options))
  // The type of this parameter is the only thing in which the two projects differ.
  await writeFile(path.join(folder, 'translate.ts'), `export declare function translate(key: ${keyType}): string\n`)
  for (let component = 0; component < 300; component++) {
    // Component 0 takes keys 0 to 19, component 1 keys 20 to 39, and so on, starting over at the
    // end of the list. That makes 6,000 calls for each project.
    const texts = Array.from({ length: 20 }, (_, index) => KEYS[(component * 20 + index) % KEYS.length])
    const source = `<script setup lang="ts">
import { translate } from './translate.ts'
</script>

<template>
${texts.map((key) => `  <p>{{ translate('${key}') }}</p>`).join('\n')}
</template>
`
    await writeFile(path.join(folder, `Component${component}.vue`), source)
  }
}

async function checkTypes(project: string): Promise<void> {
  // Rejects when the check finds an error, so a project that doesn't compile ends the measurement.
  await promisify(execFile)(process.execPath, [path.join(ROOT, 'node_modules/vue-tsc/bin/vue-tsc.js'), '-p', project])
}

/**
 * Gathers the paths of all texts: { a: { b: 'x' } } gives 'a.b'. `place` is empty at the top and
 * ends in a dot below it, so the parts can simply be joined.
 */
function keysBelow(node: object, place = ''): string[] {
  return Object.entries(node).flatMap(([key, value]: [string, string | object]) =>
    typeof value === 'string' ? [place + key] : keysBelow(value, `${place}${key}.`),
  )
}
