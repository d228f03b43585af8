/*
 * Checks the thinning of autosaved copies twice: as a pure choice among names, and through real
 * saves in a workspace folder.
 */
import { readdir } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { copiesToKeep } from './autosaved-copies.ts'
import { sha256, versionOf } from './file-version.fixture.ts'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'

test('of older autosaves the last of each minute, hour or day stays', () => {
  const copy = (time: string) => `${time.replace(/[:.]/g, '-')}-${'0'.repeat(64)}-1.md`
  // Seen from 12:00, 11:58:01 yields to 11:58:02.5 in its minute. Past an hour of age only the
  // last of each hour counts, so 09:10 yields to 09:50; past a day, 08:00 yields to 23:00.
  const names = {
    gone: ['2026-03-01T08:00:00.000Z', '2026-03-02T09:10:00.000Z', '2026-03-02T11:58:01.000Z'],
    kept: [
      '2026-03-01T23:00:00.000Z',
      '2026-03-02T09:50:00.000Z',
      '2026-03-02T11:57:59.000Z',
      '2026-03-02T11:58:02.500Z',
      '2026-03-02T11:59:59.000Z',
    ],
  }
  const all = [...names.kept, ...names.gone].map(copy)
  expect([...copiesToKeep(all, Date.parse('2026-03-02T12:00:00Z'))]).toEqual(names.kept.map(copy))
})

test('only what autosaves have written is thinned out', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-03-02T12:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  const { at, call, write } = await createWorkspaceRoom()
  await write({ 'a.md': 'made elsewhere' })
  const save = async (text: string, autosave?: boolean) => {
    // Keeps all saves within one minute, so only the newest autosaved copy can stay.
    vi.advanceTimersByTime(1000)
    await call('workspace_write_local_text_file', { path: 'a.md', text, autosave, ...(await versionOf(at('a.md'))) })
  }
  const keptOf = async (...texts: string[]) => {
    const names = await readdir(at('.quillstead/document-history', sha256('a.md')))
    return texts.filter((text) => names.some((name) => name.includes(sha256(text))))
  }

  await save('typed 1', true)
  await save('typed 2', true)
  await save('saved by the user')
  await save('typed 3', true)
  await save('typed 4', true)
  await write({ 'a.md': 'made elsewhere again' })
  await save('typed 5', true)
  // Each save copies the text it replaces. "typed 4" was overwritten from outside before a save
  // could copy it, and "typed 3" displaced "typed 2".
  expect(await keptOf('made elsewhere', 'typed 1', 'typed 2', 'saved by the user', 'typed 3', 'typed 4')).toEqual([
    'made elsewhere',
    'saved by the user',
    'typed 3',
  ])
  expect(await keptOf('made elsewhere again')).toHaveLength(1)
})
