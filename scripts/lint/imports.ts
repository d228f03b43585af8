/*
 * Holds each import in the graph against the files that exist and against the table, then adds the
 * circles, and gives back one sentence for each fault.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { findCircles, type ImportGraph, readImportGraph } from './import-graph.ts'
import { refuseImport } from './import-rules.ts'

/** Every import that leads nowhere or that the table refuses, and every circle. */
export function checkImports(root: string, graph: ImportGraph = readImportGraph(root)): string[] {
  const refused = [...graph].flatMap(([importer, imports]) =>
    imports.flatMap(({ file, line }) => {
      // The disk is asked only about files that the graph has no entry for.
      const exists = graph.has(file) || existsSync(path.join(root, file))
      const reason = exists ? refuseImport(importer, file) : 'there is no such file'
      return reason ? `${importer}:${line} imports ${file}: ${reason}` : []
    }),
  )
  const circles = findCircles(graph).map((files) => `Files that import one another: ${files.join(' -> ')}`)
  return [...refused, ...circles]
}
