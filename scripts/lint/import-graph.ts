import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { readImports, type Import } from './read-imports.ts'
import { sourceFiles } from './source-files.ts'

export interface ResolvedImport extends Import {
  /** The imported file, from the repository's root, with slashes. */
  file: string
}

export type ImportGraph = ReadonlyMap<string, readonly ResolvedImport[]>

/** What each source file imports of the repository itself. */
export function readImportGraph(root: string): ImportGraph {
  const resolvePackage = packageResolver(root)
  const files = sourceFiles(root, 'shell', 'renderer', 'packages', 'platform', 'tests', 'scripts')
  return new Map(
    files.map((file) => {
      const imports = readImports(file, readFileSync(path.join(root, file), 'utf8'))
      return [
        file,
        imports.flatMap((entry) => {
          const specifier = entry.specifier.replace(/\?.*$/, '')
          const imported = specifier.startsWith('.')
            ? path.posix.join(path.posix.dirname(file), specifier)
            : resolvePackage(specifier)
          return imported ? { ...entry, file: imported } : []
        }),
      ]
    }),
  )
}

/** One circle of each group of files that import one another. What is loaded lazily closes no circle. */
export function findCircles(graph: ImportGraph): string[][] {
  const circles: string[][] = []
  const finished = new Set<string>()
  const trail: string[] = []
  const visit = (file: string) => {
    if (finished.has(file)) return
    const start = trail.indexOf(file)
    if (start !== -1) return void circles.push([...trail.slice(start), file])
    trail.push(file)
    for (const entry of graph.get(file) ?? []) if (!entry.isLazy) visit(entry.file)
    trail.pop()
    finished.add(file)
  }
  for (const file of graph.keys()) visit(file)
  return circles
}

interface PackageManifest {
  name: string
  exports?: Record<string, string | { default: string }>
}

/** Finds the file that a workspace package offers under a name, as Node does: "./*" stands for any name. */
function packageResolver(root: string): (specifier: string) => string | undefined {
  const packages = globSync('{packages,platform}/*/package.json', { cwd: root }).map((file) => ({
    folder: path.posix.dirname(file.replaceAll(path.sep, '/')),
    ...(JSON.parse(readFileSync(path.join(root, file), 'utf8')) as PackageManifest),
  }))
  return (specifier) => {
    const found = packages.find(({ name }) => specifier.startsWith(`${name}/`))
    if (!found) return undefined
    const name = specifier.slice(found.name.length + 1)
    const offered = found.exports?.[`./${name}`] ?? found.exports?.['./*'] ?? './*'
    const target = typeof offered === 'string' ? offered : offered.default
    return path.posix.join(found.folder, target.replace('*', name))
  }
}
