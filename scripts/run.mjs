// `node scripts/run.mjs NAME …` runs scripts/NAME.ts, on a fresh clone too. Plain JavaScript without dependencies.
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { asProgram, endWithParent } from './setup/processes.mjs'
import { reachOwnNode } from './setup/reach-own-node.mjs'

await asProgram(async () => {
  endWithParent()
  if (!(await reachOwnNode(import.meta.filename))) return
  const script = path.join(import.meta.dirname, `${process.argv[2]}.ts`)
  process.argv.splice(1, 2, script)
  await import(pathToFileURL(script).href)
})
