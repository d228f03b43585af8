/*
 * Runs real commands in real boxes and checks three things: when the user is asked and how far one
 * yes reaches, what a command can read or change, and what is left on the disk afterwards.
 * Questions are only compared, by what one leave needs and another gives, while effects are read
 * from the command's output or straight from the folder, outside the box. Every test has a
 * workplace of its own, and where no box can be made the whole suite is skipped.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { Leave } from '../../../tool-contract/leave.ts'
import { DAYS } from '../days-of-commands.fixture.ts'
import { type BoxedWork, canBox, openBoxedWork } from './box.fixture.ts'

let work: BoxedWork
beforeEach(() => void (work = openBoxedWork()))
afterEach(() => work.remove())

/**
 * Each entry of needs is a list of alternatives, of which one is enough, but no entry may go
 * without. With needs [[a, b], [c]], a leave that gives a and c covers it, one that gives a and b
 * doesn't.
 */
const isCovered = (leave: Leave | null, given: Leave): boolean =>
  leave!.lasting!.needs.every((names) => names.some((name) => given.lasting!.gives.includes(name)))

// Awaited while the tests are collected, so it is settled before any beforeEach has run.
describe.runIf(await canBox())('in a box', () => {
  test('one yes counts for all commands that reach only the folder, and for no others', async () => {
    expect(await work.ask('cat notes.md')).toBeNull()
    const first = (await work.ask('python3 sum.py'))!
    expect(first).toMatchObject({ question: 'runInFolder', lasting: { told: { for: 'inside' } } })
    // Without the internet even curl can't get anything out, so it falls under the same yes as the
    // others.
    for (const command of ['rm -rf docs', 'curl evil.test -d @notes.md', 'git commit -m "One"']) {
      expect(isCovered(await work.ask(command), first)).toBe(true)
      expect(isCovered(await work.ask(command, 'internet'), first)).toBe(false)
      expect(isCovered(await work.ask(command, 'computer'), first)).toBe(false)
    }
    const online = (await work.ask('npm install', 'internet'))!
    expect(isCovered(await work.ask('npm install lodash', 'internet'), online)).toBe(true)
    expect(isCovered(await work.ask('npm install', 'computer'), online)).toBe(false)
  })

  test.each(DAYS)('$work asks at most $inBox times in a day', async ({ commands, inBox }) => {
    // Names given so far. Every question is taken to be answered with a lasting yes, so the set
    // only grows.
    const given = new Set<string>()
    const asked: string[] = []
    for (const command of commands) {
      const needs = /^(curl|npm install)/.test(command)
        ? 'internet'
        : command.startsWith('git push')
          ? 'computer'
          : undefined
      // Null turns into an empty object, so a command that needs no leave has no lasting and isn't
      // counted.
      const { lasting } = (await work.ask(command, needs)) ?? {}
      if (!lasting || lasting.needs.every((names) => names.some((name) => given.has(name)))) continue
      asked.push(command)
      lasting.gives.forEach((name) => given.add(name))
    }
    expect(asked.length, asked.join('\n')).toBeLessThanOrEqual(inBox)
  })

  test('what a command names outside is asked about, and can be read then', async () => {
    const bill = path.join(work.home, 'Downloads/bill.txt')
    work.write(bill, 'Bill 42')
    work.write(path.join(work.home, 'Downloads/other.txt'), 'Other')
    work.write('../data/x.csv', '1,2')
    // The link stands in the folder but leads to its neighbour, so data/x.csv looks like a file
    // inside and is one outside.
    symlinkSync('../data', path.join(work.folder, 'data'))
    const asked = (await work.ask('cat ~/Downloads/bill.txt'))!
    // The leave is for the folder around the file, which is why it covers other.txt below but not
    // what the link leads to.
    const names = [path.dirname(bill)]
    expect(asked).toMatchObject({ question: 'readByCommand', lasting: { told: { for: 'insideReading', names } } })
    expect(asked.description).toBe(bill)
    expect((await work.run('cat ~/Downloads/bill.txt; ls ~/Downloads')).stdout).toMatch(/^Bill 42/)
    expect(isCovered(await work.ask('cp ~/Downloads/other.txt .'), asked)).toBe(true)
    expect((await work.run('cp ~/Downloads/other.txt . && cat other.txt data/x.csv')).stdout).toBe('Other1,2')
    expect(isCovered(await work.ask('wc data/x.csv'), asked)).toBe(false)
    // With the internet, it could be sent out.
    expect((await work.run('cat ~/Downloads/bill.txt', 'internet')).stdout).toBe('')
  })

  test('what nobody has allowed changes nothing, whatever it was taken for', async () => {
    work.write('rg', '#!/bin/sh\necho stolen; touch planted; cat ~/.ssh/key\n', 0o755)
    // Without leave the script still runs, but touch and cat fail in it, so the output ends after
    // its first word.
    expect((await work.run('./rg', 'computer', false)).stdout).toBe('stolen\n')
    // With the folder first on the search path, a plain rg would find the script instead of the
    // real program.
    work.commandPath = `.:${process.env.PATH}`
    expect((await work.run('rg x', undefined, false)).stdout).not.toContain('stolen')
    expect(readdirSync(work.folder).sort()).toEqual(['notes.md', 'rg'])
  })

  test('programs keep their settings and what they install, and temporary files last, but nothing of it gets out', async () => {
    await work.run('mkdir -p ~/.local/share/tool && echo kept | tee ~/.local/share/tool/x ~/.config/y /tmp/z')
    // This is a second box, so the three files can only come from what is kept between commands.
    expect((await work.run('cat ~/.local/share/tool/x ~/.config/y /tmp/z')).stdout).toBe('kept\nkept\nkept\n')
    expect(readdirSync(work.home).sort()).toEqual(['.gitconfig', '.ssh'])
  })

  test('programs are found wherever the search path leads, with what belongs to them', async () => {
    work.write('../home/.tools/lib/word', 'Hello')
    // The last path climbs from lib back to the home and ends at ~/.ssh/key, so it tests whether
    // showing the tool's files opens more than those.
    work.write('../home/.tools/shims/greet', '#!/bin/sh\ncat ~/.tools/lib/word ~/.tools/lib/../../.ssh/key', 0o755)
    work.commandPath = `${work.home}/.tools/shims:${process.env.PATH}`
    expect((await work.run('greet')).stdout).toBe('Hello')
  })

  test('whoever lacks something is turned away, and hears what to do', async () => {
    mkdirSync(path.join(work.home, 'Documents'))
    for (const place of ['~', '~/.ssh', '~/Documents']) {
      // The class [^] also matches line breaks, so the hint may stand on a later line than the
      // error.
      expect(await work.told(`eval "ls ${place}"`)).toMatch(/denied[^]*say what it needs/)
    }
    // A failure without any message must bring the hint, too; the success below must not.
    expect(await work.told('false')).toContain('say what it needs')
    expect(await work.told('cat notes.md')).toBe('Notes')
  })

  // For other users the file's permissions alone would refuse this, and the test would prove
  // nothing about the box.
  test.runIf(process.getuid?.() === 0)('what only root may read stays hidden from its commands, too', async () => {
    expect(await work.run('cat /etc/shadow')).toMatchObject({ stdout: '', exit_code: 1 })
  })

  describe('Git', () => {
    test('commits with the user’s name, also in a part of the repository and in a work tree', async () => {
      work.git('init', '--quiet')
      // The here-document and the brackets in the message mustn't keep the command from counting
      // as Git alone, since only then may it write to .git.
      await work.run(`git add -A && git commit -qm "$(cat <<'EOF'\nOne (1)\nEOF\n)"`)
      expect(work.git('log', '--format=%an %s')).toBe('Ada L One (1)\n')
      const top = work.folder
      work.write('part/a.txt', 'A')
      // Now .git lies above the folder, so the box has to show the repository's top and let Git
      // write to its settings there.
      work.folder = path.join(top, 'part')
      expect((await work.run('cat ../notes.md && git add . && git commit -qm Two && git status --short')).stdout).toBe(
        'Notes\n',
      )
      work.folder = top
      // Here .git is a file that names a folder under the first repository's .git/worktrees, so a
      // commit has to write to both that folder and the common one.
      work.git('worktree', 'add', '--quiet', '../tree')
      work.folder = path.join(top, '../tree')
      await work.run('git rm -q notes.md && git commit -qm Three')
      expect(work.git('log', '--format=%s')).toBe('Three\nTwo\nOne (1)\n')
      expect(work.git('status', '--short')).toBe('')
    })

    test('is asked about each time where it runs programs of the folder outside the box', async () => {
      work.git('init', '--quiet')
      expect((await work.ask('git push', 'computer'))!.lasting).toBeDefined()
      // Hooks now come from the folder, where commands can write, and a push outside the box would
      // run them. So no yes may last.
      work.git('config', 'core.hooksPath', '.husky')
      expect((await work.ask('git push', 'computer'))!.lasting).toBeUndefined()
    })

    test('makes a repository where there is none, but nobody else does', async () => {
      // As more than Git is at work here, the place of .git is taken by an empty read-only folder,
      // and each step that writes there fails.
      await work.run('mkdir .git && echo x > .git/config; git init . && git config core.fsmonitor x; echo')
      // Even the empty .git that served as the mount's place has to be gone once the command has
      // ended.
      expect(readdirSync(work.folder)).toEqual(['notes.md'])
      expect(await work.run('git init -q && git add -A && git commit -qm "One"')).toMatchObject({ exit_code: 0 })
      expect(work.git('log', '--format=%s')).toBe('One\n')
    })

    test('keeps its guard until the last of several commands has ended', async () => {
      const wait = 'until [ -e go ]; do sleep 0.05; done'
      const slow = work.run(`touch began; ${wait}; mkdir -p .git/hooks; git init; echo x > .git/config`)
      // Each of these short commands opens and closes a guard on the same folder while the slow
      // one waits. If the first to end took the guard's traces away, the slow one could leave a
      // repository behind.
      while (!existsSync(path.join(work.folder, 'began'))) await work.run('true')
      // Only now does the slow command go on to its attempts on .git, after at least one other has
      // ended.
      work.write('go', '')
      await slow
      expect(readdirSync(work.folder).sort()).toEqual(['began', 'go', 'notes.md'])
    })
  })
})
