import { create, toBinary } from '@bufbuild/protobuf'
import { HostedProductChangedSchema } from '@quillstead/agent-protocol/hosted_product_read'
import { HomeRefusal, type Lane, REFUSAL } from '../../contract.ts'
import type { Changes } from '../changes.ts'
import { answerProductRequest } from './product-answers.ts'
import { createRequestLane } from './request-lane.ts'
import type { Visit } from './visit.ts'

/** Tells a member of changes, once they have asked for that. */
export function openLedgerLane(visit: Visit, changes: Changes): Lane {
  let unwatch: (() => void) | undefined
  /** What changes while the answer is on its way must come behind it. */
  let early: Set<string> | null = new Set()

  function tell(conversationId: string): void {
    if (early) return void early.add(conversationId)
    try {
      visit.require()
    } catch {
      return lane.close()
    }
    const change = create(HostedProductChangedSchema, { conversationId: { value: conversationId } })
    lane.tell(toBinary(HostedProductChangedSchema, change))
  }

  function tellEarly(): void {
    const changed = early
    early = null
    changed?.forEach(tell)
  }

  function watch() {
    visit.require()
    if (unwatch) throw new HomeRefusal(REFUSAL.invalid)
    unwatch = changes.watch(visit.principalId, tell)
    setImmediate(tellEarly)
    return { case: 'watching', value: {} } as const
  }

  const lane = createRequestLane({
    answer: (record) => answerProductRequest({ watch }, record),
    onClose: () => unwatch?.(),
  })
  return lane
}
