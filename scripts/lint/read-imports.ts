import { parseSync } from 'oxc-parser'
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
    const { staticImports, staticExports, dynamicImports } = parseSync(`${file}.ts`, code).module
    const reexports = staticExports.flatMap(({ entries }) => entries.flatMap((entry) => entry.moduleRequest ?? []))
    const imports = new Map([...staticImports.map((entry) => entry.moduleRequest), ...reexports]
      .map(({ start, value }) => [start, { specifier: value, isLazy: false }]))
    const lazyStarts = new Set(dynamicImports.map((entry) => entry.start))
    for (const { index, groups } of code.matchAll(/\bimport\(\s*(?<quote>['"`])(?<specifier>[^'"`$]+)\k<quote>/g)) {
      imports.set(index, { specifier: groups!.specifier!, isLazy: lazyStarts.has(index) })
    }
    return [...imports].map(([index, entry]) => ({ ...entry, line: lineAt(source, start + index) }))
  })
}

function scriptsOf(file: string, source: string): { code: string; start: number }[] {
  if (!file.endsWith('.vue')) return [{ code: source, start: 0 }]
  const { script, scriptSetup } = parseComponent(source, { sourceMap: false }).descriptor
  return [script, scriptSetup].flatMap((block) => block ? { code: block.content, start: block.loc.start.offset } : [])
}

function lineAt(source: string, index: number): number {
  return source.slice(0, index).split('\n').length
}
