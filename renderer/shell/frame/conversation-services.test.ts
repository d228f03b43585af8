import type { ContentRef } from '@quillstead/types/product-record'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { RouteLocationNormalizedLoaded } from 'vue-router'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { firstTextLatencySampler } from '../diagnostics/first-text-latency.ts'
import { conversationFlightRecorder } from '../diagnostics/flight-recorder.ts'
import { rendererProfiler } from '../diagnostics/renderer-profiler.ts'
import { reportPanelRoom } from '../state/panel-room.ts'
import { activateAgentBrowserSurface, onBrowserSurfaceActivation } from './agent-browser-surface.ts'
import { createAttachmentPreviews, type PreviewedAttachment, type ReadContent } from './attachment-previews.ts'
import { measureFirstTexts, recordTimelineCommit } from './conversation-measurements.ts'
import { createReasoningDisplayPreference } from './reasoning-display.ts'
import { refuseStrayDrops } from './stray-drops.ts'

afterEach(() => void vi.restoreAllMocks())

const contentRef: ContentRef = { content_id: 'c1', media_type: 'image/png', byte_length: '3', sha256: '00' }

test.each<[string, PreviewedAttachment]>([
  ['unsupported_source', { mediaType: 'application/pdf', source: 'https://a.test/a.pdf' }],
  ['invalid_reference', { mediaType: 'image/png', source: '/home/ann/a.png' }],
  ['invalid_reference', { mediaType: 'image/png', contentRef }],
  ['read_failed', { contentRef, conversationId: 'k' }],
])('a preview fails with %s for %o', async (code, attachment) => {
  const cause = Object.assign(new Error('gone'), { retryable: true })
  const { acquire } = createAttachmentPreviews(() => Promise.reject(cause))
  // Only the last row gets as far as reading, so only there do the message, the cause and its
  // `retryable` mark come through. The others are refused earlier: not an image, a local path that
  // can't be shown as it is, and a reference without its conversation.
  const retryable = code === 'read_failed'
  await expect(acquire(attachment)).rejects.toMatchObject({
    code,
    retryable,
    ...(retryable && { message: 'gone', cause }),
  })
})

test('an image is shown from where it is, or from its stored content, which is read once', async () => {
  const readContent = vi.fn<ReadContent>(async () => new Uint8Array([1, 2, 3]))
  const revoked = vi.spyOn(URL, 'revokeObjectURL')
  const { acquire } = createAttachmentPreviews(readContent)
  // The spaces around the source are trimmed, and a source that can be shown directly never
  // touches the reader.
  const direct = await acquire({ mediaType: 'image/png', source: ' quillstead-attachment://a/1 ' })
  direct.release()
  expect([direct.url, readContent.mock.calls.length]).toEqual(['quillstead-attachment://a/1', 0])

  const stored = { source: 'https://a.test/1', contentRef, conversationId: 'k' }
  // The second call finds the address that the first stored before awaiting it, so both share one
  // read.
  const [first, second] = await Promise.all([acquire(stored), acquire(stored)])
  expect(readContent.mock.calls).toEqual([[contentRef, 'k']])
  first.release()
  // Releasing twice counts once. Otherwise the picture would seem unused while `second` still
  // holds it, and the 32 others would push it out.
  first.release()
  const lookAt = async (content_id: string) =>
    (await acquire({ ...stored, contentRef: { ...contentRef, content_id } })).release()
  for (let id = 0; id < 32; id++) await lookAt(`other-${id}`)
  // Now 33 addresses are unused, one more than are kept. This release moves its own to the end, so
  // `other-0` is the oldest and goes. The picture itself is still there: 1 + 32 reads, and no
  // further one for `again`.
  second.release()
  const again = await acquire(stored)
  expect([again.url, readContent.mock.calls.length]).toEqual([first.url, 33])

  // Of those that nobody looks at the oldest go.
  await vi.waitFor(() => expect(revoked).toHaveBeenCalledOnce())
  expect(revoked).not.toHaveBeenCalledWith(first.url)
  // `other-0` was dropped, so it has to be read again, which makes 34.
  await lookAt('other-0')
  expect(readContent).toHaveBeenCalledTimes(34)
})

test('the reasoning shows unless the user hid it, whatever happens to the storage', async () => {
  const stored = new Map<string, string>()
  const storage = {
    // The key is ignored: the storage has a single slot, whatever name the preference uses.
    getItem: () => stored.get('it') ?? null,
    setItem: (_: string, value: string) => void stored.set('it', value),
  }
  const preference = createReasoningDisplayPreference(storage)
  stored.set('it', '{"schemaVersion":2,"showReasoning":false}')
  await preference.load()
  // A record with schema version 2 isn't taken over: the default `true` stays, yet loading counts
  // as done.
  expect([preference.showReasoning.value, preference.initialized.value]).toEqual([true, true])
  await preference.setShowReasoning(false)
  const next = createReasoningDisplayPreference(storage)
  await next.load()
  expect(next.showReasoning.value).toBe(false)

  storage.setItem = () => {
    throw new Error('full')
  }
  // A failed write reaches the caller and is kept in `error`, while the shown value stays what it
  // was before.
  await expect(next.setShowReasoning(true)).rejects.toThrow('full')
  expect([next.showReasoning.value, next.error.value]).toEqual([false, new Error('full')])
  stored.set('it', '{')
  // Passing `true` reads the storage again although `next` has loaded before; the broken JSON
  // rejects, and `loading` still ends.
  await expect(next.load(true)).rejects.toThrow(SyntaxError)
  expect(next.loading.value).toBe(false)
})

const routeOf = (params: object, query: object) => shallowRef({ params, query } as RouteLocationNormalizedLoaded)

test('the agent gets the browser before the page moves there, and keeps it when that fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const steps: unknown[] = []
  const activation = { conversationId: 'a/b', runId: 'r', toolCallId: 't' }
  await activateAgentBrowserSurface(
    {
      currentRoute: routeOf({ conversationId: 'a/b' }, { settings: 'models' }),
      // Lease and navigation go into one list, so their order can be checked. The navigation then
      // fails, which must not make the activation reject.
      replace: (to) => (steps.push(to), Promise.reject(new Error('no chunk'))),
    },
    activation,
    (lease) => (steps.push(lease), {} as never),
  )
  // The slash in the id is encoded for the path, so it stays one segment, but not for the scope.
  // The rest of the query survives the move.
  expect(steps).toEqual([
    expect.objectContaining({
      scopeId: 'browser:agent-runtime:owner:a/b',
      phase: 'hard',
      mode: 'write',
      ttlMs: 600_000,
    }),
    { path: '/workbench/conversations/a%2Fb', query: { settings: 'models', surface: 'browser' } },
  ])
})

// Each row breaks one condition: another conversation, another surface opened beside it, or an
// open activity.
test.each([
  [{ conversationId: 'another' }, {}],
  [{ conversationId: 'a' }, { surface: 'files' }],
  [{ conversationId: 'a', activityId: 'b' }, {}],
])('the agent’s browser doesn’t interrupt whoever is at %o %o, and the agent hears so', async (params, query) => {
  const { calls } = installDesktopBridge()
  const router = { currentRoute: routeOf(params, query), replace: vi.fn(async () => {}) }
  const acquireLease = vi.fn<() => never>()
  await activateAgentBrowserSurface(router, { requestId: 'r', conversationId: 'a' }, acquireLease)
  expect([router.replace, acquireLease].flatMap(({ mock }) => mock.calls)).toEqual([])
  const refusal = { conversationId: 'a', publicationId: 'r' }
  // The request id goes back as `publicationId`, by which the refusal names its request.
  expect(calls).toEqual([{ command: 'agent_runtime_product_surface_clear', payload: refusal }])
})

test('where panels lie over the conversation, the agent’s browser waits behind its icon', async () => {
  installDesktopBridge()
  reportPanelRoom(false)
  // Panel room is shared state, so it is restored even when an expectation fails.
  onTestFinished(() => reportPanelRoom(true))
  const moves = async (query: object) => {
    const router = { currentRoute: routeOf({ conversationId: 'a' }, query), replace: vi.fn(async () => {}) }
    await activateAgentBrowserSurface(router, { conversationId: 'a' }, () => ({}) as never)
    return router.replace.mock.calls.length
  }
  // Without room an unopened browser is refused, but one that the user already has open may still
  // be given to the agent.
  expect([await moves({}), await moves({ surface: 'browser' })]).toEqual([0, 1])
})

test('the shell may ask for a conversation’s browser without naming a run or a tool call', async () => {
  const { emit } = installDesktopBridge()
  const listener = vi.fn<(activation: unknown) => void>()
  await onBrowserSurfaceActivation(listener)
  const whole = { conversationId: 'a', runId: 'r', toolCallId: 't' }
  for (const payload of [whole, { conversationId: 'b', runId: null, toolCallId: null }, { runId: 'r' }]) {
    emit('agent-runtime-product-surface-activation', payload)
  }
  // Ids that are null arrive as undefined, which `toEqual` treats like absent ones. The payload
  // without a conversation is dropped.
  expect(listener.mock.calls).toEqual([[whole], [{ conversationId: 'b' }]])
})

test('the way of an answer is measured until the timeline that shows it has been painted', async () => {
  measureFirstTexts()
  const answer = { conversationId: 'talk', runId: 'run' }
  firstTextLatencySampler.admitted(answer, firstTextLatencySampler.now())
  firstTextLatencySampler.received(answer, firstTextLatencySampler.now())
  const commit = { sequence: 1, latestUpdatedAt: Date.now(), totalRows: 2, domRows: 2 }
  recordTimelineCommit({ ...commit, conversationId: 'talk' })
  // A commit without a run can't be matched to an answer, so the measurement goes on.
  expect(firstTextLatencySampler.pending(answer)).toBe(true)
  recordTimelineCommit({ ...commit, ...answer })
  // The end is recorded in an animation frame after the commit, hence the wait.
  await vi.waitFor(() => expect(firstTextLatencySampler.pending(answer)).toBe(false))
  const { timings } = conversationFlightRecorder.buildSnapshot()
  expect(timings['conversation.command_to_paint_opportunity']).toMatchObject({ count: 1 })
  // Both commits count as flushes, also the one that named no run.
  expect(rendererProfiler.getInstance().getSummary()).toMatchObject({ queueFlushCount: 2 })
})

test('what is dropped beside every target goes nowhere', () => {
  const field = document.body.appendChild(document.createElement('input'))
  const stop = refuseStrayDrops(window)
  const isRefused = (target: EventTarget, type: string) => {
    const event = new Event('drop', { bubbles: true, cancelable: true })
    // A plain event with only the `types` of a drag is enough here; refusal shows as a prevented
    // default.
    Object.assign(event, { dataTransfer: { types: [type] } })
    target.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect(isRefused(document.body, 'Files')).toBe(true)
  expect(isRefused(document.body, 'text/uri-list')).toBe(true)
  // A text field takes dropped text, but not files.
  expect(isRefused(field, 'Files')).toBe(true)
  expect(isRefused(field, 'text/plain')).toBe(false)
  stop()
  expect(isRefused(document.body, 'Files')).toBe(false)
})
