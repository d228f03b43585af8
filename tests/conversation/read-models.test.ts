/*
 * Compares three readers of one randomly changing conversation: a watcher open from the beginning,
 * a newcomer opened after each step, and a reader with a window limit of 1 that loads the rest
 * later. The watcher's rows are the measure for the other two.
 */
import { startRandomLife } from '@quillstead/agent-device/src/projection/random-life.fixture'
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { OpenConversation } from './open-conversation.fixture.ts'

/**
 * 40 pairs of numbers from 0 to 99; each pair is one step, saying who acts and what happens.
 */
const dice = fc.array(fc.tuple(fc.nat(99), fc.nat(99)), { minLength: 40, maxLength: 40 })

test('whoever has watched a conversation sees the same as who opens it now, and as who loads it piece by piece', async () => {
  await fc.assert(
    fc.property(dice, async (rolls) => {
      const life = await startRandomLife()
      const watcher = new OpenConversation(life)
      let reader = new OpenConversation(life, { windowLimit: 1 })
      await watcher.open()
      await reader.open()
      for (const [step, [who, what]] of rolls.entries()) {
        await life.step(who, what)
        const newcomer = new OpenConversation(life)
        await newcomer.open()
        await newcomer.meet(watcher)
        expect(newcomer.rows()).toEqual(watcher.rows())
        newcomer.close()

        // In between it follows a conversation of which it knows only the newest part.
        if (step % 4 < 2) continue
        await reader.loadAll(watcher)
        expect(reader.rows()).toEqual(watcher.rows())
        // After the fourth step, so at 3, 7, 11 and so on, a fresh reader takes over, which again
        // starts with a limited window.
        if (step % 4 < 3) continue
        reader.close()
        reader = new OpenConversation(life, { windowLimit: 1 })
        await reader.open()
      }
      watcher.close()
      reader.close()
      life.close()
    }),
    { numRuns: 4, endOnFailure: true },
  )
})
