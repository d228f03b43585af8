// Plain JavaScript without dependencies: a fresh clone runs this on the machine's Node, which only sets things up.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import module from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { prepareBuild } from './setup/build.mjs'
import { prepareDependencies } from './setup/dependencies.mjs'
import { prepareEngine } from './setup/engine.mjs'
import { OWN_NODE, ROOT, runsOnOwnNode } from './setup/own-node.mjs'
import { asProgram, endWithParent, run, SetupError } from './setup/processes.mjs'

const args = process.argv.slice(2)

await asProgram(async () => {
  // Whoever opens a link with the application ends at once; everybody else takes it along.
  if (!args.some((arg) => /^(quillstead|tavel):/i.test(arg))) endWithParent()
  const hasNewRuntime = await prepareDependencies()
  if (hasNewRuntime || !runsOnOwnNode()) {
    process.exitCode = await run(OWN_NODE, [import.meta.filename, ...args])
    return
  }
  await prepareEngine()
  await prepareBuild()
  if (args.includes('--dev')) await servePage()
  await startApplication()
})

/** In this very process: signals, exit code and standard streams need no go-between. */
async function startApplication() {
  module.enableCompileCache(path.join(ROOT, 'node_modules/.cache/compiled'))
  await import(pathToFileURL(path.join(ROOT, 'dist/shell/main.js')).href)
}

/** The windows then show the page's sources, which reload as they are edited. */
async function servePage() {
  const server = fork(path.join(ROOT, 'scripts/page-server.ts'))
  const ended = once(server, 'exit').then(() => {
    throw new SetupError('The page server has ended.')
  })
  const [address] = await Promise.race([once(server, 'message'), ended])
  server.unref()
  server.channel?.unref()
  process.env.QUILLSTEAD_DEV_SERVER_URL = address
}
