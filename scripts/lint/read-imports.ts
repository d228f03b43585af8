import { parseSync, Visitor } from 'oxc-parser'
import { parse as parseComponent } from 'vue/compiler-sfc'

export interface Import {
  specifier: string
  line: number
  /** Loaded only when the code gets there. */
  isLazy: boolean
  taken: readonly Taken[]
}

/** A name that a file exports, as another one wants it. "*" is everything. */
export interface Taken {
  name: string
  /** The other one exports it as well, by this name. */
  passedOnAs?: string
}

/** Every import and re-export of a script or a Vue component; also `import('…')` in types. */
export function readImports(file: string, source: string): Import[] {
  return scriptsOf(file, source).flatMap(({ code, start }) => {
    const parsed = parseSync(`${file}.ts`, code)
    const { staticImports, staticExports, dynamicImports } = parsed.module
    const imports = new Map<number, Omit<Import, 'line'>>()
    for (const { moduleRequest, entries } of staticImports) {
      // Of a text that a file is built into, others call what they want.
      const isText = moduleRequest.value.includes('?')
      const taken = isText ? EVERYTHING : entries.map(({ importName }) => ({ name: nameOf(importName) }))
      imports.set(moduleRequest.start, { specifier: moduleRequest.value, isLazy: false, taken })
    }
    for (const { moduleRequest, importName, exportName } of staticExports.flatMap(({ entries }) => entries)) {
      if (!moduleRequest) continue
      const taken = [...(imports.get(moduleRequest.start)?.taken ?? [])]
      taken.push({ name: nameOf(importName), passedOnAs: nameOf(exportName) })
      imports.set(moduleRequest.start, { specifier: moduleRequest.value, isLazy: false, taken })
    }
    for (const { moduleRequest } of dynamicImports) {
      const text = code.slice(moduleRequest.start, moduleRequest.end)
      if (!/^['"]/.test(text)) continue
      imports.set(moduleRequest.start, { specifier: text.slice(1, -1), isLazy: true, taken: EVERYTHING })
    }
    // Walking the whole tree takes longer than all the rest, and hardly any file needs it.
    if (code.split(/\bimport\(/).length - 1 > dynamicImports.length) {
      new Visitor({
        TSImportType: ({ source }) =>
          void imports.set(source.start, { specifier: source.value, isLazy: false, taken: EVERYTHING }),
      }).visit(parsed.program)
    }
    return [...imports].map(([index, entry]) => ({ ...entry, line: lineAt(source, start + index) }))
  })
}

const EVERYTHING: readonly Taken[] = [{ name: '*' }]

function nameOf({ kind, name }: { kind: string; name: string | null }): string {
  return name ?? (kind === 'Default' ? 'default' : '*')
}

function scriptsOf(file: string, source: string): { code: string; start: number }[] {
  if (!file.endsWith('.vue')) return [{ code: source, start: 0 }]
  const { script, scriptSetup } = parseComponent(source, { sourceMap: false }).descriptor
  return [script, scriptSetup].flatMap((block) => (block ? { code: block.content, start: block.loc.start.offset } : []))
}

function lineAt(source: string, index: number): number {
  return source.slice(0, index).split('\n').length
}
