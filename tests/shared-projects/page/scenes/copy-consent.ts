/*
 * Opens the consent dialog against an in-memory set of consents. The history mixes a valid, an
 * expired and a revoked-on-request consent, all built by consent(), and in unavailable it fails
 * instead. The review state differs from usual only by pressing the enabled submit button.
 */
import { create } from '@bufbuild/protobuf'
import { HostedExecutionPolicySchema } from '@quillstead/agent-protocol/hosted_execution'
import { LocalExecutorConsentReviewSchema } from '@quillstead/agent-protocol/local_executor_consent'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { defineComponent, h } from 'vue'
import type { ExecutorConsentStatus } from '../../../../renderer/features/shared-projects/hosted/copies/local-executor-consents.ts'
import LocalConsentDialog from '../../../../renderer/features/shared-projects/resources/LocalConsentDialog.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { DIGEST, id } from '../sample-resources.ts'

const DAY = 86_400_000

/** Allowing that this device keeps a copy of a project. */
export default {
  states: ['usual', 'review', 'unavailable'],
  open(state) {
    const consents = {
      async history() {
        if (state === 'unavailable') throw new Error('offline')
        // Consent 1 runs for another day, 2 ended a day ago, and 3 is still in date but has its
        // revocation requested.
        return { entries: [consent(1, DAY), consent(2, -DAY), { ...consent(3, DAY), revocationRequested: true }] }
      },
      revoke: async () => consent(1, DAY),
      // The consent prepared and the one confirmed share number 4 and last seven days, apart from
      // those in the history.
      prepare: async () => consent(4, 7 * DAY),
      confirm: async () => consent(4, 7 * DAY),
    }
    return defineComponent(() => () => h(LocalConsentDialog, { consents, name: 'Open studios at Rope Walk' }))
  },
  presses: (state) => (state === 'review' ? ['[type="submit"]:enabled'] : []),
} satisfies Scene

/**
 * Validity counts from the moment of the call, so the samples never go stale: a negative span such
 * as -DAY gives an end 24 hours in the past.
 */
function consent(number: number, validForMs: number): ExecutorConsentStatus {
  return {
    review: create(LocalExecutorConsentReviewSchema, {
      consentId: id(number),
      scope: { projectId: id(82) },
      validUntil: timestampFromMs(Date.now() + validForMs),
    }),
    policy: create(HostedExecutionPolicySchema),
    digest: DIGEST.value,
    revision: 1n,
    confirmedAtMs: Date.now(),
    grantRecorded: true,
    revocationRequested: false,
    revocationRecorded: false,
  }
}
