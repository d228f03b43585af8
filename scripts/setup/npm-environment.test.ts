/*
 * Checks `leaveNpm` with and without npm: the first test has a real npm print the environment that
 * a script receives and expects the original back, the second expects no change at all.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { leaveNpm, pathOfMachine } from './npm-environment.mjs'

test('what npm sets for its scripts is gone again, and the machine’s own stays', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'npm-environment-'))
  const print = `node -p "JSON.stringify(process.env)"`
  // `again` starts a second npm inside the first, so npm's folders pile up in the path.
  writeFileSync(path.join(folder, 'package.json'), JSON.stringify({ scripts: { start: print, again: 'npm start -s' } }))
  try {
    // When npm runs this test, its folders are in the path already. `leaveNpm` would remove them
    // as well, so they must not be expected back.
    const env = { PATH: `${folder}/bin${path.delimiter}${pathOfMachine()}`, HOME: folder, EDITOR: 'ed', LANG: 'C' }
    const output = execFileSync('npm', ['run', 'again', '-s'], { cwd: folder, env, encoding: 'utf8' })
    const inScript = JSON.parse(output) as NodeJS.ProcessEnv
    // Without this the last check could pass though npm had added nothing.
    expect(inScript.PATH).toContain(`${folder}/node_modules/.bin`)
    leaveNpm(inScript)
    const { PWD: _, SHLVL: _level, _: _program, ...left } = inScript
    expect(left).toEqual(env)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test('outside npm everything stays as it is', () => {
  const env = { PATH: '/home/ann/bin:/usr/bin', NODE: 'mine', npm_config_registry: 'https://packages.test/' }
  const before = { ...env }
  leaveNpm(env)
  expect(env).toEqual(before)
})
