/*
 * Checks the pieces from which long conversations are measured: the generated data, the harness
 * that streams into it, the wait for a commit, and the arithmetic of scroll errors. No browser
 * takes part. Immediates stand in for animation frames, and a bare event target or plain objects
 * for elements, so each test sets exactly the events or positions it needs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { orderedTimelineItems } from '../../renderer/conversation/domain/snapshot.ts'
import { startPerformanceHarness } from './page/conversation-benchmark.ts'
import {
  buildPerformanceConversation,
  buildPerformanceStreamEvent,
  buildWorkbenchHistory,
  HISTORY_SIZE,
  STREAM_BLOCK_ID,
} from './page/fixtures.ts'
import { waitForRendererCommit } from './page/renderer-commit-wait.ts'
import { measureScrollAnchoring } from './page/scroll-anchoring.ts'

beforeEach(() => {
  // A frame becomes the next turn of the event loop. Both functions are replaced together, because
  // a handle from setImmediate means nothing to another cancel function.
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => setImmediate(callback))
  vi.stubGlobal('cancelAnimationFrame', clearImmediate)
})
afterEach(() => void vi.unstubAllGlobals())

it('measures the same conversation each time, and streams into its last message', async () => {
  const conversation = buildPerformanceConversation()
  expect(buildPerformanceConversation()).toEqual(conversation)
  const { session, emit } = await startPerformanceHarness(conversation)
  // Subscribed before the event is emitted, so the update can't be missed. A call that still
  // carries the starting revision doesn't count.
  const shown = new Promise<void>((resolve) => {
    session.subscribe(({ conversation: { revision } }) => void (revision > conversation.revision && resolve()))
  })
  emit(buildPerformanceStreamEvent(33, conversation))
  await shown
  const items = orderedTimelineItems(session.snapshot.conversation)
  expect(items).toHaveLength(10_000)
  // Matching an array also checks its length, so exactly one item may be streaming.
  expect(items.filter(({ status }) => status === 'streaming')).toMatchObject([{ text: 'Sustained stream frame 33 x' }])
  session.close()
})

it('shows a long history with steps near its end and an answer that is being written', () => {
  const history = buildWorkbenchHistory((key) => key)
  const messages = history.filter(({ id }) => id.startsWith('packaged-workbench'))
  // Months count from zero here, so 6 is July. Messages lie one second apart: the first is
  // HISTORY_SIZE seconds before the end, the last but one 2 seconds.
  const end = Date.UTC(2026, 6, 25, 8)
  expect(messages).toHaveLength(HISTORY_SIZE)
  expect(messages[0]).toMatchObject({ occurredAt: end - HISTORY_SIZE * 1000, text: expect.stringContaining('第 1 轮') })
  expect(messages[1]).toMatchObject({ runId: 'packaged-workbench-run-0', text: expect.stringContaining('第 1 轮') })
  expect(messages.at(-2)).toMatchObject({ occurredAt: end - 2000 })
  expect(history.at(-1)).toMatchObject({ id: STREAM_BLOCK_ID, status: 'streaming', occurredAt: end })
  expect(history.findIndex(({ kind }) => kind === 'tool')).toBeGreaterThan(HISTORY_SIZE / 2)
})

it('waits for the commit of the right text in the right block', async () => {
  const target = Object.assign(new EventTarget(), {
    isConnected: true,
    closest: () => ({ dataset: { timelineBlockId: 'answer' } }),
  }) as unknown as Element
  const commit = (sourceSequence: number, contentLength: number) => {
    const detail = { sourceSequence, contentLength }
    target.dispatchEvent(new CustomEvent('quillstead:renderer-commit', { detail }))
    return detail
  }
  const expected = { afterSequence: 3, contentLength: 120, diagnosticId: 'answer' }
  const committed = waitForRendererCommit(target, expected)
  // Three commits, and just the last fits: sequence 3 is not after 3, length 119 is not 120, and 5
  // with 120 meets both.
  commit(3, 120)
  commit(4, 119)
  const right = commit(5, 120)
  expect(await committed).toEqual(right)

  const missed = waitForRendererCommit(target, { ...expected, diagnosticId: 'other' }, 5)
  // Sequence and length fit, but the block is "answer" and not "other". The wait runs out, and its
  // message still names this commit as 4:120.
  commit(4, 120)
  await expect(missed).rejects.toThrow(
    'Packaged renderer did not commit sequence after 3 at content length 120 within 5ms ' +
      '(target_connected=true; latest_commit=4:120)',
  )
  await expect(waitForRendererCommit(target, expected, 1)).rejects.toThrow('latest_commit=none')
})

it('tells whether the view follows the end, or holds what is read', async () => {
  const atEnd = { scrollHeight: 1000, clientHeight: 100, scrollTop: 880 }
  // The end is at 1000 - 100 = 900. The view gets to 899 only after the measuring has begun, so an
  // error of 1 instead of 20 shows that a frame is awaited first.
  setImmediate(() => (atEnd.scrollTop = 899))
  const following = await measureScrollAnchoring(atEnd, { distanceToTailBefore: 1, scrollTopBefore: 400 })
  expect(following).toMatchObject({ anchorErrorPx: 0, tailErrorPx: 1 })

  const moved = { scrollHeight: 1000, clientHeight: 100, scrollTop: 403 }
  // At 500 from the end the reader's place counts: 403 - 400 gives 3, and the distance to the end
  // is no error.
  const reading = await measureScrollAnchoring(moved, { distanceToTailBefore: 500, scrollTopBefore: 400 })
  expect(reading).toMatchObject({ anchorErrorPx: 3, tailErrorPx: 0 })
})
