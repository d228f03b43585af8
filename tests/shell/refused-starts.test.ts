import { chmod, mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { beforeAll, expect, test } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { launchApplication, temporaryFolder } from './running-application.ts'

beforeAll(prepareBuild)

/** As an application leaves it that was killed. */
async function createNewerDatabase(file: string): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true })
  const database = new DatabaseSync(file)
  // Both settings are stored in the file itself and outlast the closing. Version 999 is what makes
  // the data count as newer.
  database.exec('PRAGMA journal_mode = WAL; PRAGMA user_version = 999')
  database.close()
}

/** The only program on the path writes down what its dialog would show. */
async function installDialog(folder: string): Promise<{ env: NodeJS.ProcessEnv; words(): Promise<string> }> {
  const [program, shown] = [path.join(folder, 'zenity'), path.join(folder, 'shown')]
  // Each argument gets a line of its own. The script needs nothing but the shell, as the path
  // holds no other program.
  await writeFile(program, `#!/bin/sh\nprintf '%s\\n' "$@" > '${shown}'\n`)
  await chmod(program, 0o755)
  const env = { PATH: folder, DISPLAY: ':0', LC_ALL: 'en_US.UTF-8', XDG_CURRENT_DESKTOP: '', QUILLSTEAD_ENGINE: '' }
  // Fails if no dialog was shown, since the file does not exist then.
  return { env, words: () => readFile(shown, 'utf8') }
}

// Writing to /dev/full fails as on a full disk, and a folder in the place of a file cannot be
// written to. The last case prepares nothing: the path alone leaves the application without an
// engine.
test.skipIf(process.platform !== 'linux').each<[string, RegExp, (data: string) => Promise<unknown>]>([
  ['on a full disk', /disk is full/, (data) => symlink('/dev/full', `${data}/room-for-start`)],
  ['where nothing can be written', /Nothing can be written/, (data) => mkdir(`${data}/room-for-start`)],
  ['with data of a newer service', /newer version/, (data) => createNewerDatabase(`${data}/cloud/cloud.db`)],
  [
    'with data of a newer agent',
    /newer version/,
    (data) => createNewerDatabase(`${data}/runtime/agent-runtime-device/devices/0b9c5d6e/state/state/ledger.db`),
  ],
  ['without an engine', /Install Chromium/, async () => {}],
])('a start %s is refused in a sentence, and the engine is left alone', async (_, reason, prepare) => {
  const folder = await temporaryFolder()
  const data = path.join(folder, 'data')
  await mkdir(data)
  await prepare(data)
  const { env, words } = await installDialog(folder)
  // Only the inner folder is handed over, so the dialog program and its notes stay out of the
  // data.
  const application = launchApplication(data, { env })
  expect(await application.ended).toBe(1)
  expect(await words()).toMatch(reason)
  expect(application.output()).toMatch(reason)
  expect(await readdir(data)).not.toContain('page-engine')
})

test.skipIf(process.platform !== 'linux')(
  'a display that is out of reach is the last that the terminal tells',
  async () => {
    const folder = await temporaryFolder()
    const application = launchApplication(folder, { env: { DISPLAY: ':4711', LC_ALL: 'en_US.UTF-8' } })
    expect(await application.ended).toBe(1)
    // Other lines may come before it, but the reason has to be the last one, where people look.
    expect(application.output().trimEnd().split('\n').at(-1)).toMatch(/^Quillstead Dev can’t start: The display/)
  },
)
