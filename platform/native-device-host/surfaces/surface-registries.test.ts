/*
 * Drives both registries through their public methods, with plain numbers as page ids and small
 * builders for payloads that share one conversation. The cases settle which entry wins, what goes
 * when a page is released, and how a pending browser request ends. Time is faked, so the timeout
 * needs no real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ProductCapabilitySelectionRegistry } from './capability-selection-registry.ts'
import { ProductSurfaceRegistry } from './product-surface-registry.ts'

/**
 * The extra fields are spread last, so they can override any default above them.
 */
const surface = (publicationId: string, more: object) => ({
  context: {
    schemaVersion: 'quillstead.desktop.product-surface-context.v1',
    conversationId: 'talk',
    publicationId,
    surfaceInstanceId: 'surface',
    visible: true,
    ...more,
  },
})
const browser = (publicationId: string) => surface(publicationId, { kind: 'browser', browserSessionId: 'session' })
const terminal = (publicationId: string) => surface(publicationId, { kind: 'terminal', terminalSessionId: 'session' })
const request = { conversationId: 'talk', requestId: 'request', runId: 'run' }

let surfaces: ProductSurfaceRegistry

beforeEach(() => {
  // This must come before a request sets its timeout, or running the fake timers would not fire
  // it.
  vi.useFakeTimers()
  surfaces = new ProductSurfaceRegistry()
})

afterEach(() => vi.useRealTimers())

test('the surface shown last counts until its own page takes it away', () => {
  surfaces.publish(browser('a'), 1)
  surfaces.publish(terminal('b'), 2)
  expect(surfaces.get({ conversationId: 'talk' })?.kind).toBe('terminal')
  expect(surfaces.get({ conversationId: 'other' })).toBeNull()

  // The page's id is part of the key, so page 1 finds no surface b of its own, and the one of page
  // 2 stays.
  expect(surfaces.clear({ conversationId: 'talk', publicationId: 'b' }, 1)).toEqual({ cleared: false })
  expect(surfaces.clear({ conversationId: 'talk', publicationId: 'b' }, 2)).toEqual({ cleared: true })
  expect(surfaces.get({ conversationId: 'talk' })?.kind).toBe('browser')
  surfaces.releaseSender(1)
  expect(surfaces.get({ conversationId: 'talk' })).toBeNull()
})

test('requests for a browser share the one that the page opens', async () => {
  const activate = vi.fn(() => true)
  const first = surfaces.ensureBrowser(request, 1, activate)
  // The first call runs up to its await without a pause, so its activation is already noted here.
  // The second joins it, and its own requestId never reaches the page.
  const second = surfaces.ensureBrowser({ ...request, requestId: 'another' }, 1, activate)
  expect(activate).toHaveBeenCalledExactlyOnceWith({ kind: 'browser', ...request, toolCallId: null })
  // A terminal in the same conversation leaves the request pending; the browser published next
  // settles it.
  surfaces.publish(terminal('a'), 1)
  surfaces.publish(browser('b'), 1)
  expect(await first).toMatchObject({ publicationId: 'b' })
  expect(await second).toBe(await first)
  // The activation is gone by now. The answer comes from the published surfaces and is the very
  // object that settled the first request.
  expect(await surfaces.ensureBrowser(request, 1, activate)).toBe(await first)
  expect(activate).toHaveBeenCalledOnce()
})

test('a browser that does not appear is a failure, and the next request asks anew', async () => {
  const open = () => surfaces.ensureBrowser(request, 1, () => true)
  await expect(surfaces.ensureBrowser(request, 1, () => false)).rejects.toMatchObject({
    code: 'BROWSER_SURFACE_RENDERER_UNAVAILABLE',
  })
  // The expectation is attached before the failure is provoked, so the rejection never stands
  // without a handler.
  const whenClosed = expect(open()).rejects.toMatchObject({ code: 'BROWSER_SURFACE_RENDERER_UNAVAILABLE' })
  surfaces.releaseSender(1)
  await whenClosed
  const whenRefused = expect(open()).rejects.toMatchObject({ code: 'BROWSER_SURFACE_NOT_OPENED' })
  // The publicationId carries the id of the request here. The activation belongs to page 1, so the
  // call for page 2 passes it by and the next one fails it.
  surfaces.clear({ conversationId: 'talk', publicationId: 'request' }, 2)
  surfaces.clear({ conversationId: 'talk', publicationId: 'request' }, 1)
  await whenRefused
  const whenLate = expect(open()).rejects.toMatchObject({ code: 'BROWSER_SURFACE_NOT_OPENED', retryable: true })
  await vi.runAllTimersAsync()
  await whenLate
})

// The first three fail at the version, the fourth at its unknown kind, and the last because a
// blank publicationId is empty once trimmed.
test.each([null, {}, { context: null }, surface('a', { kind: 'window' }), surface(' ', { kind: 'terminal' })])(
  'refuses %j as a surface',
  (payload) => {
    expect(() => surfaces.publish(payload, 1)).toThrow(expect.objectContaining({ code: 'INVALID_PRODUCT_SURFACE' }))
  },
)

test('a conversation has the selection that any page made last, as long as that page lives', () => {
  const selections = new ProductCapabilitySelectionRegistry()
  const schemaVersion = 'quillstead.desktop.product-capability-selection.v1'
  const select = (capabilities: unknown, pageId: number) =>
    selections.set({ schemaVersion, conversationId: 'talk', capabilities }, pageId)
  const selected = () => selections.get({ conversationId: 'talk' }).capabilities

  expect(selected()).toEqual([])
  select(['terminal', 'browser', 'terminal'], 1)
  select(['computer'], 2)
  expect(selected()).toEqual(['computer'])
  // Choosing again puts page 1 behind page 2, and an empty list counts as a choice, so it hides
  // computer until page 1 is released.
  select([], 1)
  expect(selected()).toEqual([])
  selections.releaseSender(1)
  expect(selected()).toEqual(['computer'])
  // A bare string is refused even though it would be a valid name within a list.
  expect(() => select('computer', 1)).toThrow(expect.objectContaining({ code: 'INVALID_PRODUCT_CAPABILITY_SELECTION' }))
})
