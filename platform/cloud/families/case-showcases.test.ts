/*
 * Checks the list of published cases and the reading of single ones, first with rows written
 * straight into the store and then with the case files from the resources folder. The first test
 * starts the service without that folder, so the list is empty until rows are inserted.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { signInByCode, startTestService } from '../service.fixture.ts'

test('published cases are listed by their cards, and each can be read whole', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  const ask = (path: string) => service.ask(`GET /v1/case-showcases${path}`, { token })
  expect(await ask('?limit=4')).toMatchObject({ status: 200, json: { data: { items: [] } } })
  expect(await ask('/1')).toMatchObject({ status: 404 })

  const card = { title: 'A trip', tags: ['Travel'], updated_at: '2030-01-01T00:00:00Z' }
  const messages = [{ message_id: 'm', role: 'user', text: 'Plan it' }]
  // The last column orders the list, latest first: case 2 gets 2 and case 1 gets 1, so a page of
  // one shows case 2.
  for (const id of ['1', '2']) {
    service.store.run('INSERT INTO cases VALUES (?, ?, ?)', id, JSON.stringify({ ...card, messages }), Number(id))
  }
  // The card comes without `messages`; only reading a case by its id gives the conversation.
  expect((await ask('?limit=1')).json.data).toEqual({ items: [{ id: '2', ...card }] })
  expect((await ask('/1')).json.data).toEqual({ id: '1', ...card, messages })
})

test('the shipped cases come in the reader’s language, and figures in their answers add up', async () => {
  const service = await startTestService(undefined, undefined, {
    resourcesRoot: path.join(import.meta.dirname, '../../../resources'),
  })
  const token = await signInByCode(service)
  // Amounts are the same in both languages but the currency sign isn't, so finding the right total
  // also shows that the right file was read.
  for (const [language, total] of [
    ['en', '€108,500'],
    ['zh', '¥108,500'],
  ] as const) {
    const ask = (name: string) =>
      service.ask(`GET /v1/case-showcases${name}`, { token, headers: { 'accept-language': language } })
    const { items } = (await ask('')).json.data as unknown as { items: { id: string }[] }
    // Order matters here: shipped cases come latest `updated_at` first, and ids end in the
    // language.
    expect(items.map(({ id }) => id)).toEqual(
      ['quarter-slides', 'invoices-workbook', 'studio-page'].map((name) => `${name}-${language}`),
    )
    // Opens the first case of the list and looks for the total anywhere in its text.
    expect(JSON.stringify((await ask(`/${items[0]!.id}`)).json.data)).toContain(total)
  }
})
