import 'fake-indexeddb/auto'
import { createPinia, setActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import { openDraftDatabase } from './draft-database.ts'
import { draftKeyOf, draftKeyOfPath, useDraftStore } from './draft-store.ts'

const LETTER = { id: 'run-1', workspaceId: 'w', localPath: '/w/letter.md' } as PreviewArtifact
const KEY = draftKeyOf('hanna', LETTER)

/** As a page that opens after the others. */
function openPage() {
  setActivePinia(createPinia())
  return useDraftStore()
}

async function stored(): Promise<Record<string, string>> {
  const database = await openDraftDatabase()
  const keys = await database.getAllKeys('drafts')
  const texts = await Promise.all(keys.map(async (key) => [key, (await database.get('drafts', key))!.text]))
  database.close()
  return Object.fromEntries(texts)
}

test('a draft is found again by its file, also where earlier versions have kept it', async () => {
  expect(draftKeyOf('hanna', { ...LETTER, id: 'run-2' })).toBe(KEY)
  const database = await openDraftDatabase()
  await database.put('drafts', { text: 'older', baseText: '' }, JSON.stringify(['hanna', 'w', '', 'run-1']))
  database.close()
  const drafts = openPage()
  expect(await drafts.load(KEY, LETTER)).toMatchObject({ text: 'older' })
  await expect.poll(stored).toEqual({ [KEY]: 'older' })
  drafts.delete(KEY)
  await expect.poll(stored).toEqual({})
})

test('what is written goes along when the file gets another path, and the last words come after', async () => {
  const [first, last] = ['/w/report.md', '/w/Roof.md'].map((path) => draftKeyOfPath('hanna', path)) as [string, string]
  openPage().set(KEY, { text: 'one', baseText: '' })
  await expect.poll(stored).toEqual({ [KEY]: 'one' })
  const drafts = openPage()
  await drafts.move(KEY, first)
  await drafts.move(first, last)
  drafts.set(KEY, { text: 'one two', baseText: '' })
  expect([drafts.get(last)?.text, drafts.isMoved(KEY), drafts.isMoved(last)]).toEqual(['one two', true, false])
  await expect.poll(stored).toEqual({ [last]: 'one two' })

  // Another file lies there now.
  drafts.settle(KEY)
  expect(drafts.get(KEY)).toBeUndefined()
})
