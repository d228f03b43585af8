import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { access, mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { begin } from './beginning.ts'
import { startDriven } from './driven-application.ts'
import { rests } from './process-use.ts'

/** Two folders to start the application in: Ann has just connected a model in one, and a year ago in the other. */
export interface YearFolders {
  fresh: string
  used: string
}

const KEPT = path.join(ROOT, '.cache/year-of-use')
const WORKSPACES = 40
/** In each of them. */
const NOTES = 60

/** Made once and kept, since the year takes some minutes. Who wants it anew removes them. */
export async function yearFolders(env: NodeJS.ProcessEnv): Promise<YearFolders> {
  const folders = { fresh: path.join(KEPT, 'fresh'), used: path.join(KEPT, 'used') }
  const whole = path.join(KEPT, 'whole')
  if (await isThere(whole)) return folders
  console.log('A year of use is made, which takes some minutes.')
  await rm(KEPT, { recursive: true, force: true })
  await begin(folders.fresh, [], env)
  await begin(folders.used, await writeNotes(path.join(folders.used, 'work')), env)
  await liveAYear(folders.used)
  // The first start tells the cloud service of each conversation, and the later ones of none.
  const application = await startDriven(folders.used, env)
  await rests(application.pid)
  await application.quit()
  await writeFile(whole, '')
  return folders
}

async function writeNotes(folder: string): Promise<string[]> {
  const workspaces = Array.from({ length: WORKSPACES }, (_, number) => path.join(folder, `Project ${number + 1}`))
  for (const workspace of workspaces) {
    await mkdir(workspace, { recursive: true })
    for (let note = 0; note < NOTES; note++) {
      await writeFile(path.join(workspace, `notes-${note}.md`), `# Notes ${note}\n\nWhat was said on day ${note}.\n`)
    }
  }
  return workspaces
}

/** In a process of its own, which moves its clock. */
async function liveAYear(folder: string): Promise<void> {
  const program = path.join(ROOT, 'tests/year/live-a-year.ts')
  const [code] = await once(spawn(process.execPath, [program, folder], { stdio: 'inherit' }), 'exit')
  if (code !== 0) throw new Error(`The year ended early, with ${code}`)
}

const isThere = (file: string): Promise<boolean> =>
  access(file).then(
    () => true,
    () => false,
  )
