/*
 * Runs the checks of the repository and prints every fault before it ends with exit code 1. The
 * import graph is read once and shared. Setting the code instead of exiting lets the output be
 * written to its end.
 */
import { checkFailureWords } from './lint/failure-words.ts'
import { checkFrames } from './lint/frames.ts'
import { readImportGraph } from './lint/import-graph.ts'
import { checkImports } from './lint/imports.ts'
import { checkStyles } from './lint/styles.ts'
import { checkTexts } from './lint/texts.ts'
import { checkUncalled, checkUncalledExports } from './lint/uncalled.ts'
import { ROOT } from './setup/own-node.mjs'

const graph = readImportGraph(ROOT)
const faults = [
  ...checkImports(ROOT, graph),
  ...checkUncalled(graph),
  ...checkUncalledExports(ROOT, graph),
  ...checkTexts(ROOT),
  ...checkFailureWords(ROOT),
  ...checkStyles(ROOT),
  ...checkFrames(ROOT),
]
for (const fault of faults) console.error(fault)
if (faults.length > 0) process.exitCode = 1
