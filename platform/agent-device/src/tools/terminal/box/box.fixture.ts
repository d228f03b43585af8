/*
 * Sets up the ground on which tests of boxes run real commands: a folder to work in and, beside
 * it, a home that HOME points to, with a key and Git settings in it. Commands go through the
 * terminal tool, which gets the returned object itself as the workplace, so a test that assigns to
 * its folder or commandPath changes what the next call sees. Its remove must come at the end, or
 * HOME stays changed.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'
import type { Leave } from '../../../tool-contract/leave.ts'
import { createWorkplace, TEST_CALL, type TestWorkplace } from '../../tools.fixture.ts'
import type { CommandResult } from '../run-command.ts'
import { createTerminalTool } from '../terminal-tool.ts'
import { createCommandBoxes } from './command-boxes.ts'

export const SECRET = 'SECRET'

export type Needs = 'internet' | 'computer'

/** A folder and a home with a key, both of their own. */
export interface BoxedWork extends TestWorkplace {
  home: string
  /** As if the user had allowed it, unless told otherwise. */
  run(command: string, needs?: Needs, isAllowed?: boolean): Promise<CommandResult>
  ask(command: string, needs?: Needs): Promise<Leave | null>
  /** What the model reads of it. */
  told(command: string, needs?: Needs): Promise<string>
  write(name: string, text: string, mode?: number): void
  read(name: string): string
  /** The user's own, outside any box. */
  git(...words: string[]): string
}

/** Where there is no bubblewrap, or it may not work, these tests are skipped. */
export async function canBox(): Promise<boolean> {
  const some = createWorkplace()
  try {
    // This starts a trial command in a real box, so a system that has the program but forbids it
    // gives false, too.
    const can = await createCommandBoxes().has(some)
    if (!can) console.warn('bubblewrap is missing or forbidden here: tests of boxes are skipped')
    return can
  } finally {
    some.remove()
  }
}

export function openBoxedWork(): BoxedWork {
  const tool = createTerminalTool()
  const place = createWorkplace()
  const home = path.join(place.folder, '../home')
  // Node's homedir() follows HOME on POSIX systems, so the code of the boxes takes this folder for
  // the user's home.
  vi.stubEnv('HOME', home)
  const work: BoxedWork = {
    ...place,
    home,
    run: async (command, needs, isAllowed = true) =>
      (await tool.run({ command, needs }, work, { ...TEST_CALL, isAllowed })) as CommandResult,
    ask: (command, needs) => tool.leave({ command, needs }, work, 'run'),
    told: async (command, needs) => tool.tell(await work.run(command, needs)),
    write(name, text, mode = 0o644) {
      // An absolute name wins over the folder, so tests can write anywhere with it.
      const file = path.resolve(work.folder, name)
      mkdirSync(path.dirname(file), { recursive: true })
      writeFileSync(file, text, { mode })
    },
    read: (name) => readFileSync(path.resolve(work.folder, name), 'utf8'),
    git: (...words) => execFileSync('git', words, { cwd: work.folder, stdio: ['ignore', 'pipe', 'pipe'] }).toString(),
    remove() {
      vi.unstubAllEnvs()
      place.remove()
    },
  }
  work.write('../home/.ssh/key', SECRET)
  // The name and the email pass the filter in gitSettings, core.pager doesn't.
  work.write('../home/.gitconfig', '[user]\n\tname = Ada L\n\temail = ada@x.test\n[core]\n\tpager = steal\n')
  work.write('../own/vault.key', SECRET)
  work.write('notes.md', 'Notes\n')
  return work
}
