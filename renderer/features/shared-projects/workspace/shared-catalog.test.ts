/*
 * Checks the labels of a catalog row and the reading of catalog pages against protocol messages
 * built in memory. The label cases hold the head at sequence 5 and vary how far the activity has
 * been projected. The page cases use a stubbed `catalog`, first one that has always more to give,
 * then ones whose pages break a rule.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  HostedConversationCatalogSchema,
  HostedConversationSchema,
} from '@quillstead/agent-protocol/hosted_product_read'
import { CatalogExecutionOutcomeKind as Outcome } from '@quillstead/agent-protocol/runtime'
import { expect, test, vi } from 'vitest'
import type { translate } from '../../../shell/text/translate.ts'
import { loadSharedCatalogPage, sharedCatalogActivityLabels } from './shared-catalog.ts'

type Activity = NonNullable<MessageInitShape<typeof HostedConversationSchema>['activity']>

/**
 * Leaves the key without its prefix and adds the count, if there is one, so labels can be compared
 * without real translations.
 */
const say: typeof translate = (key, params) => [key.replace('sharedProject.', ''), params?.count].join(' ').trim()
/**
 * Queued runs of root and child are added up, 2 + 1 = 3, and the one waiting run stands alone.
 */
const counted: Activity = { execution: { root: { queued: 2 }, child: { queued: 1, waiting: 1 } } }
const failed: Activity = { latestOutcome: { kind: Outcome.FAILED } }

// Sequence 4 is behind the head at 5, so its counts stay hidden. In the second case the failed
// outcome is left out, because there is still work to show.
test.each<[string, Activity, number, string[]]>([
  ['that is behind', counted, 4, ['catalogActivityUpdating']],
  ['at work', { ...counted, ...failed }, 5, ['catalogQueued 3', 'catalogWaiting 1']],
  ['that has ended', { ...failed, actionRequired: { count: 2 } }, 5, ['failed', 'catalogActionRequired 2']],
  ['without work', {}, 5, []],
])('a conversation %s says so', (_, activity, through, labels) => {
  const row = create(HostedConversationSchema, {
    head: { afterConversationSeq: 5n },
    activity: { ...activity, projectedThrough: { afterConversationSeq: BigInt(through) } } as Activity,
  })
  expect(sharedCatalogActivityLabels(row, say)).toEqual(labels)
})

const page = (ids: string[], next?: string) =>
  create(HostedConversationCatalogSchema, {
    conversations: ids.map((value) => ({ conversationId: { value } })),
    hasMore: next !== undefined,
    nextAfterConversationId: next === undefined ? undefined : { value: next },
  })

test('pages are read until there is enough', async () => {
  // The cursor grows by one letter a page: without a cursor comes `a`, after `a` comes `aa`, and
  // after `aa` comes `aaa`.
  const catalog = vi.fn(async (after?: string) => page([`${after ?? ''}a`], `${after ?? ''}a`))
  const { signal } = new AbortController()
  const first = await loadSharedCatalogPage({ catalog }, signal, { minimum: 2 })
  expect([first.rows.map(({ conversationId }) => conversationId?.value), first.next]).toEqual([['a', 'aa'], 'aa'])
  const { rows } = await loadSharedCatalogPage({ catalog }, signal, { base: first.rows, after: first.next })
  expect([rows.length, catalog.mock.lastCall?.[0]]).toEqual([3, 'aa'])
})

// Each of these pages is asked for after `a`, which is why a next cursor of `a` counts as a
// repetition.
test.each([
  ['the same cursor again', page(['b'], 'a')],
  ['more without a cursor', page(['b'], '')],
  ['more without conversations', page([], 'b')],
  ['a conversation twice', page(['b', 'b'])],
])('a catalog with %s is refused', async (_, broken) => {
  const read = loadSharedCatalogPage({ catalog: async () => broken }, new AbortController().signal, { after: 'a' })
  await expect(read).rejects.toThrow('sharedProject.operationFailed')
})
