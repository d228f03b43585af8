// Plain JavaScript without dependencies: on a fresh clone it begins on the machine's Node.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { prepareBuild } from './setup/build.mjs'
import { prepareEngine } from './setup/engine.mjs'
import { leaveNpm } from './setup/npm-environment.mjs'
import { ROOT } from './setup/own-node.mjs'
import { asProgram, endWithParent, SetupError } from './setup/processes.mjs'
import { reachOwnNode } from './setup/reach-own-node.mjs'

const args = process.argv.slice(2)

await asProgram(async () => {
  // Whatever opens a link with the application ends at once; everybody else takes it along.
  if (!args.some((arg) => /^(quillstead|tavel):/i.test(arg))) endWithParent()
  // First, since installing everything else takes its time.
  await prepareEngine()
  if (!(await reachOwnNode(import.meta.filename))) return
  await prepareBuild()
  if (args.includes('--dev')) await servePage()
  leaveNpm(process.env)
  // In this very process: signals, exit code and standard streams need no go-between.
  await import(pathToFileURL(path.join(ROOT, 'dist/shell/main.js')).href)
})

/** The windows then show the page's sources, which reload as they are edited. */
async function servePage() {
  const server = fork(path.join(ROOT, 'scripts/page-server.ts'))
  const ended = once(server, 'exit').then(() => {
    throw new SetupError('The page server has ended.')
  })
  const [address] = await Promise.race([once(server, 'message'), ended])
  server.unref()
  server.channel?.unref()
  process.env.QUILLSTEAD_DEV_SERVER_URL = String(address)
}
