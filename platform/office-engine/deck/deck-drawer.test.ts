/*
 * Checks that requests for the same deck share one process, that giving up ends only the waiting,
 * and that a deck is drawn again once its pictures are gone. A small script takes the place of the
 * drawing program and talks to the test through files: `starts` grows by one character with each
 * run, and `go` lets a run finish.
 */
import { appendFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createDeckDrawer } from './deck-drawer.ts'

/** Notes each start, and answers a deck with one page once the test has written "go". */
const PROGRAM = `
  import { appendFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
  import { text } from 'node:stream/consumers'
  const { folder } = JSON.parse(await text(process.stdin))
  appendFileSync(folder + '/../starts', 'x')
  while (!existsSync(folder + '/../go')) await new Promise((resolve) => setTimeout(resolve, 5))
  mkdirSync(folder + '/deck', { recursive: true })
  writeFileSync(folder + '/deck/1.png', '')
  const page = { id: '1', file: folder + '/deck/1.png' }
  console.log(JSON.stringify({ deck: { pages: [page], simplified: [] } }))
`

test('who wants the same deck shares its drawing, which goes on without them', async () => {
  const around = await mkdtemp(path.join(tmpdir(), 'drawer-'))
  onTestFinished(() => rm(around, { recursive: true }))
  await writeFile(path.join(around, 'program.mjs'), PROGRAM)
  // Created empty, so that the polling below can read it before the first start.
  await appendFile(path.join(around, 'starts'), '')
  const starts = async () => (await readFile(path.join(around, 'starts'), 'utf8')).length
  const decks = createDeckDrawer(path.join(around, 'program.mjs'), path.join(around, 'decks'))
  const deck = { sha256: 'a', stream: async function* () {} }

  const impatient = new AbortController()
  const [first, second] = [decks.draw(deck, { signal: impatient.signal }), decks.draw(deck)]
  // Only now is the process known to run, so the abort meets a drawing that is under way.
  await expect.poll(starts).toBe(1)
  impatient.abort(new Error('Enough'))
  await expect(first).rejects.toThrow('Enough')
  await writeFile(path.join(around, 'go'), '')
  expect((await second).pages).toHaveLength(1)
  await decks.draw(deck)
  // The finished drawing is still remembered and its folder exists, so no process was started.
  expect(await starts()).toBe(1)

  // The pictures were removed to make room.
  await rm(path.join(around, 'decks/deck'), { recursive: true })
  // `go` is still there, so this run ends without waiting.
  await decks.draw(deck)
  expect(await starts()).toBe(2)
})
