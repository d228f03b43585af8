/*
 * Plays random steps on a simulated device and compares two sums for a workspace after each: one
 * from an instance kept across steps, which counts again only what has changed, and one from a
 * fresh instance, which counts everything. The kept instance is tied to one store, so it is
 * replaced whenever the device has another store object.
 */
import { randomUUID } from 'node:crypto'
import type { ProductConversationCatalogPageV2 } from '@quillstead/types/conversation-catalog'
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { PRINCIPAL } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { startRandomLife } from './random-life.fixture.ts'
import { createWorkspaceActivity } from './workspace-activity.ts'

/**
 * Both lengths are 60, so each life takes exactly 60 steps, with numbers from 0 to 99.
 */
const dice = fc.array(fc.tuple(fc.nat(99), fc.nat(99)), { minLength: 60, maxLength: 60 })

test('what was counted once is what a first count would find, whatever happens in between', async () => {
  await fc.assert(
    fc.property(dice, async (rolls) => {
      const workspace = randomUUID()
      const life = await startRandomLife(workspace)
      let { store } = life.device()
      let kept = createWorkspaceActivity(store)
      for (const [who, what] of rolls) {
        await life.step(who, what)
        // Another process begins anew.
        if (store !== life.device().store) {
          store = life.device().store
          kept = createWorkspaceActivity(store)
        }
        // 15 of the 100 possible values are multiples of 7, 0 included.
        if (what % 7 === 0) await see(life)
        expect(kept(PRINCIPAL, workspace)).toEqual(createWorkspaceActivity(store)(PRINCIPAL, workspace))
      }
      life.close()
    }),
    { numRuns: 8, endOnFailure: true },
  )
})

async function see({ device, conversationId }: Awaited<ReturnType<typeof startRandomLife>>): Promise<void> {
  const { port } = device()
  const page = (await port.listConversationCatalogV2({ lifecycle: 'active' })) as ProductConversationCatalogPageV2
  const [row] = page.conversations
  // An empty page leaves nothing to acknowledge.
  if (!row) return
  const { home_epoch: expected_home_epoch, unread } = row
  await port.acknowledgeConversationSeenThrough(conversationId, {
    expected_home_epoch,
    seen_through: unread.latest_visible_revision,
    rendered_at: new Date().toISOString(),
  })
}
