/**
 * Checks the types of everything that runs in a page. The linter's own type check is the native compiler, which is many
 * times faster than `vue-tsc` but can't read components. So it gets a copy of the page's sources in which each component
 * is the script that `vue-tsc` makes of it, and what it finds there is told with the component's own lines.
 */
import { spawn } from 'node:child_process'
import { cp, glob, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import type {} from '@volar/typescript'
import type { CodeInformation, SourceMap, VueVirtualCode } from '@vue/language-core'
import typescript from 'typescript'
import { ROOT } from './setup/own-node.mjs'

// The very one that `vue-tsc` and editors have.
const language = createRequire(createRequire(import.meta.url).resolve('vue-tsc'))(
  '@vue/language-core',
) as typeof import('@vue/language-core')

const COPY = path.join(ROOT, '.cache/page-types')
const PROJECT = path.join(ROOT, 'renderer/tsconfig.json')
/** Also what they import from elsewhere in these folders, since a type of the copy is another one than the original. */
const SOURCES = ['renderer/**/*.{ts,json,vue}', 'tests/**/*.{ts,json,vue}', 'platform/window-host/in-page/**/*.ts']
const CHECKED = await Array.fromAsync(glob(['renderer', 'tests/*/page', 'platform/window-host/in-page'], { cwd: ROOT }))

interface Component {
  source: string
  script: string
  map: SourceMap<CodeInformation>
}

/** As the linter writes it. */
interface Diagnostic {
  message: string
  code: string
  filename: string
  /** In bytes. */
  labels: { span: { offset: number; length: number; line: number; column: number } }[]
}

const faults = (await findFaults(await copySources())).sort()
for (const fault of faults) console.error(fault)
if (faults.length > 0) process.exitCode = 1

/** Answers the components by the names of their scripts. */
async function copySources(): Promise<Map<string, Component>> {
  await rm(COPY, { recursive: true, force: true })
  const read = createComponentReader()
  const components = new Map<string, Component>()
  for await (const file of glob(SOURCES, { cwd: ROOT, exclude: ['**/node_modules/**', '**/tsconfig.json'] })) {
    const copy = path.join(COPY, file)
    await mkdir(path.dirname(copy), { recursive: true })
    if (!file.endsWith('.vue')) await cp(path.join(ROOT, file), copy)
    else {
      const component = read(copy, await readFile(path.join(ROOT, file), 'utf8'))
      components.set(`${file}.ts`, component)
      await writeFile(`${copy}.ts`, component.script)
    }
  }
  const project = {
    extends: path.relative(COPY, PROJECT),
    // What isn't copied lies where it always does.
    compilerOptions: { rootDirs: ['.', path.relative(COPY, ROOT)] },
    include: CHECKED,
    exclude: [],
  }
  await writeFile(path.join(COPY, 'tsconfig.json'), JSON.stringify(project))
  await writeFile(path.join(COPY, '.oxlintrc.json'), JSON.stringify({ categories: { correctness: 'off' } }))
  return components
}

function createComponentReader(): (file: string, source: string) => Component {
  const { options, vueOptions } = language.createParsedCommandLine(typescript, typescript.sys, PROJECT)
  const plugin = language.createVueLanguagePlugin<string>(typescript, options, vueOptions, (file) => file)
  const context = { getAssociatedScript: () => undefined }
  return (file, source) => {
    const snapshot = typescript.ScriptSnapshot.fromString(source)
    const root = plugin.createVirtualCode!(file, 'vue', snapshot, context) as VueVirtualCode
    const { code } = plugin.typescript!.getServiceScript(root)!
    const script = code.snapshot.getText(0, code.snapshot.getLength())
    return { source, script, map: new language.SourceMap(code.mappings) }
  }
}

async function findFaults(components: ReadonlyMap<string, Component>): Promise<string[]> {
  const linter = path.join(ROOT, 'node_modules/.bin/oxlint')
  const args = ['--no-ignore', '--format=json', '--type-aware', '--type-check', '--config=.oxlintrc.json', ...CHECKED]
  const child = spawn(linter, args, {
    cwd: COPY,
    stdio: ['ignore', 'pipe', 'inherit'],
    shell: process.platform === 'win32',
  })
  const report = JSON.parse(await text(child.stdout)) as { diagnostics: Diagnostic[]; number_of_files: number }
  const wanted = await Array.fromAsync(glob(`{${CHECKED.join()}}/**/*.ts`, { cwd: COPY }))
  if (report.number_of_files !== wanted.length) throw new Error('The linter has not read all files')
  return report.diagnostics.flatMap((diagnostic) => {
    const component = components.get(diagnostic.filename.replaceAll('\\', '/'))
    const place = component ? placeIn(component, diagnostic) : (diagnostic.labels[0]?.span ?? { line: 1, column: 1 })
    if (!place) return []
    const file = diagnostic.filename.replace(/\.vue\.ts$/, '.vue')
    return [`${file}:${place.line}:${place.column}: ${diagnostic.message} ${diagnostic.code}`]
  })
}

/** Nothing for what is wrong only in the script: that was made so on purpose. */
function placeIn({ source, script, map }: Component, { code, labels }: Diagnostic) {
  const span = labels[0]?.span
  if (!span) return { line: 1, column: 1 }
  const bytes = Buffer.from(script)
  const start = bytes.toString('utf8', 0, span.offset).length
  const end = start + bytes.toString('utf8', span.offset, span.offset + span.length).length
  const number = /\d+/.exec(code)?.[0] ?? ''
  const isMeant = (data: CodeInformation) => language.shouldReportDiagnostics(data, 'ts', number)
  const [range] = map.toSourceRange(start, end, true, isMeant)
  if (!range) return undefined
  const before = source.slice(0, range[0]).split('\n')
  return { line: before.length, column: before.at(-1)!.length + 1 }
}
