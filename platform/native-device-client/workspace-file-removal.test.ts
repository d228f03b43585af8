/*
 * Checks how the client reads a device's answer to a file removal, with small scripts in the
 * device's place. `device` writes a script to the test's own folder, and the client runs it with
 * the current Node and sends the request to its input. What the script prints, its exit code and
 * whether it ends at all decide between an answer, null and a rejection.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { WorkspaceFileRemovalRequest } from '@quillstead/agent-device/wire/workspace-file-removal'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { invokeNativeWorkspaceFileRemoval } from './workspace-file-removal.ts'

const request: WorkspaceFileRemovalRequest = {
  schema: 'quillstead.native-file-removal.v1',
  workspace_root: '/ws',
  path: 'a.md',
  expected_revision: 'a'.repeat(64),
}
let folder = ''

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'removal-'))
})

afterEach(() => rm(folder, { recursive: true }))

async function device(script: string): Promise<string> {
  const executable = path.join(folder, 'device')
  await writeFile(executable, `#!${process.execPath}\n${script}`, { mode: 0o755 })
  return executable
}

// The last three rows are valid JSON and still give null: a removal without `recovery_path`, a
// code outside the two known ones, and a bare string, which has no fields to read.
test.each([
  [
    { status: 'removed', recovery_path: 'kept' },
    { status: 'removed', recovery_path: 'kept' },
  ],
  [
    { status: 'rejected', code: 'WORKSPACE_FILE_BUSY' },
    { status: 'rejected', code: 'WORKSPACE_FILE_BUSY' },
  ],
  [{ status: 'removed' }, null],
  [{ status: 'rejected', code: 'OTHER' }, null],
  ['removed', null],
])('the answer %j is taken as %j', async (said, answer) => {
  // Encoded twice: the inner pass makes the JSON that the device prints, the outer one turns it
  // into a string literal for the script's source.
  const output = JSON.stringify(JSON.stringify(said))
  // Without `resume` nothing would read the input, and its `end` would not come.
  const executable = await device(`process.stdin.resume().on('end', () => console.log(${output}))`)
  expect(await invokeNativeWorkspaceFileRemoval(executable, request)).toEqual(answer)
})

test('the device gets the request, and its failure is no answer', async () => {
  const executable = await device(`
    let input = ''
    process.stdin.on('data', (chunk) => (input += chunk)).on('end', () => {
      console.log(JSON.stringify({ status: 'removed', recovery_path: process.argv[2] + ' ' + JSON.parse(input).path }))
      process.exitCode = input.includes('"b.md"') ? 1 : 0
    })`)
  expect(await invokeNativeWorkspaceFileRemoval(executable, request)).toMatchObject({
    recovery_path: 'workspace-file-removal a.md',
  })
  // The script prints a well-formed answer for `b.md` too, but its exit code of 1 outweighs it.
  await expect(invokeNativeWorkspaceFileRemoval(executable, { ...request, path: 'b.md' })).rejects.toThrow()
  // A missing program is noticed before anything is started, hence null and no rejection.
  expect(await invokeNativeWorkspaceFileRemoval(path.join(folder, 'missing'), request)).toBeNull()
})

test('a device that hangs is ended', async () => {
  const executable = await device('setInterval(() => {}, 1000)')
  await expect(invokeNativeWorkspaceFileRemoval(executable, request, { timeoutMs: 300 })).rejects.toThrow()
})
