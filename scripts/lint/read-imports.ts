import { parseSync, Visitor } from 'oxc-parser'
import { parse as parseComponent } from 'vue/compiler-sfc'

export interface Import {
  specifier: string
  line: number
  /** Loaded only when the code gets there. */
  isLazy: boolean
}

/** Every import and re-export of a script or a Vue component; also `import('…')` in types. */
export function readImports(file: string, source: string): Import[] {
  return scriptsOf(file, source).flatMap(({ code, start }) => {
    const parsed = parseSync(`${file}.ts`, code)
    const { staticImports, staticExports, dynamicImports } = parsed.module
    const reexports = staticExports.flatMap(({ entries }) => entries.flatMap((entry) => entry.moduleRequest ?? []))
    const imports = new Map<number, { specifier: string; isLazy: boolean }>()
    for (const request of [...staticImports.map((entry) => entry.moduleRequest), ...reexports]) {
      imports.set(request.start, { specifier: request.value, isLazy: false })
    }
    for (const { moduleRequest } of dynamicImports) {
      const text = code.slice(moduleRequest.start, moduleRequest.end)
      if (/^['"]/.test(text)) imports.set(moduleRequest.start, { specifier: text.slice(1, -1), isLazy: true })
    }
    // Walking the whole tree takes longer than all the rest, and hardly any file needs it.
    if (code.split(/\bimport\(/).length - 1 > dynamicImports.length) {
      new Visitor({
        TSImportType: ({ source }) => void imports.set(source.start, { specifier: source.value, isLazy: false }),
      }).visit(parsed.program)
    }
    return [...imports].map(([index, entry]) => ({ ...entry, line: lineAt(source, start + index) }))
  })
}

function scriptsOf(file: string, source: string): { code: string; start: number }[] {
  if (!file.endsWith('.vue')) return [{ code: source, start: 0 }]
  const { script, scriptSetup } = parseComponent(source, { sourceMap: false }).descriptor
  return [script, scriptSetup].flatMap((block) => (block ? { code: block.content, start: block.loc.start.offset } : []))
}

function lineAt(source: string, index: number): number {
  return source.slice(0, index).split('\n').length
}
