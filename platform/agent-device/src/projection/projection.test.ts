/*
 * Lets a random life run for forty steps and compares two kinds of page after each: one installed
 * from the projection of that moment, and one that has applied the records one by one. The records
 * are read after the projection, so they are cut at the position the projection goes through
 * before both are compared. Pages that joined earlier keep applying records too and are compared
 * once more at the end.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { projectionOf, recordsAfter } from '../conversations.fixture.ts'
import { startRandomLife } from './random-life.fixture.ts'
import { type ReadText, WatchingPage } from './watching-page.fixture.ts'

/**
 * One pair for each step: the first number picks who acts, the second what is done.
 */
const dice = fc.array(fc.tuple(fc.nat(99), fc.nat(99)), { minLength: 40, maxLength: 40 })

test('a page that opens a conversation at any moment sees what one sees that watched from the start', async () => {
  await fc.assert(
    fc.property(dice, async (rolls) => {
      const life = await startRandomLife()
      const readText = rememberTexts(async (content) => {
        const bytes = await life.device().port.readContent(content, undefined, undefined)
        return Buffer.from(bytes).toString()
      })
      let watcher = new WatchingPage(readText)
      let lateComers: WatchingPage[] = []
      let seen = 0
      for (const [who, what] of rolls) {
        await life.step(who, what)
        const { port } = life.device()
        const projection = await projectionOf(port, life.conversationId)
        const { records } = await recordsAfter(port, life.conversationId, seen)
        const newcomer = new WatchingPage(readText)
        await newcomer.install(projection)
        // Text may have gone on to stream in between.
        for (const record of records.slice(0, Number(projection.through_conversation_seq) - seen)) {
          // Positions have no gaps, so seen is both the number of records applied and the place to
          // read on from.
          expect(record.conversation_seq).toBe(String(++seen))
          for (const each of [watcher, ...lateComers]) await each.apply(record)
          if (!isBranchReset(record)) continue
          // Pages read everything anew then.
          watcher = new WatchingPage(readText)
          await watcher.install(projection)
          // Pages from before the reset would still show the branch that was left.
          lateComers = []
        }
        expect(newcomer.view()).toEqual(watcher.view())
        expect(newcomer.artifacts()).toEqual(watcher.artifacts())
        const messages = projection.messages.map(({ message_id, status }) => [message_id, status === 'streaming'])
        expect(messages).toEqual(watcher.messages())
        // Joins after the loop, because its projection already holds the records applied there.
        lateComers.push(newcomer)
      }
      // Pages that joined at different steps since the last reset must all have come to the same
      // view.
      for (const lateComer of lateComers) expect(lateComer.view()).toEqual(watcher.view())
      life.close()
    }),
    { numRuns: 6, endOnFailure: true },
  )
})

function isBranchReset({ payload }: ProductLedgerRecord): boolean {
  return payload.kind === 'domain_event' && payload.event_type === 'context_branch_activated'
}

/**
 * Keeps the promise and not the text, so that pages which ask for the same content while it is
 * still being read share one read.
 */
function rememberTexts(read: ReadText): ReadText {
  const texts = new Map<string, Promise<string>>()
  return (content) => {
    const text = texts.get(content.content_id) ?? read(content)
    texts.set(content.content_id, text)
    return text
  }
}
