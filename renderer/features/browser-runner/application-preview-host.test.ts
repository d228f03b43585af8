/*
 * Runs the preview host against a scripted runner, with an in-memory IndexedDB behind the storage
 * budget unless a test brings its own reservation. A site goes from reservation to handshake to
 * install, and the tests break this off at different points. They then look at what the runner
 * heard, at which origins it was loaded, and at what became of the reservation.
 */
import 'fake-indexeddb/auto'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApplicationPreviewHost } from './application-preview-host.ts'
import { createLocks } from './lock-service.fixture.ts'
import { newPreviewSession, type PreviewBundle } from './preview-bundle.ts'
import { createPreviewStorageBudget } from './preview-storage-budget.ts'
import { fileOf } from './runner-job.fixture.ts'
import type { PageMessage } from './runner-messages.ts'
import { ScriptedRunner } from './scripted-runner.fixture.ts'

const ORIGINS = 'https://{sessionId}.preview.test/'

async function siteOf(): Promise<PreviewBundle> {
  return {
    ...newPreviewSession(60_000),
    entrypoint: 'index.html',
    sourceRevisionHash: 'a'.repeat(64),
    previewProfile: 'static-safe',
    routing: { mode: 'multi-page' },
    files: [await fileOf('index.html', '<p>Hello</p>', 'text/html')],
  }
}

/** It installs and releases whatever it is asked to. */
function friendlyRunner(probe = {}): ScriptedRunner {
  // The host's clients are preview-only, and such a client turns down a runner that names engines.
  // The other two abilities are what the host asks for before it installs any site.
  const abilities = { engines: [], previewReleaseAcknowledgement: true, previewWorkerIsolation: true }
  const runner = new ScriptedRunner({ ...abilities, ...probe })
  runner.answer = (message) => agree(runner, message)
  return runner
}

/**
 * Echoes the identifiers of the request, by which the client finds the call that is waiting. The
 * path has to fit the session, its key and the entrypoint, or the client refuses the install.
 */
function agree(runner: ScriptedRunner, message: PageMessage): void {
  if (message.type === 'preview-release-request') runner.say({ ...message, type: 'preview-released' })
  if (message.type !== 'preview-install') return
  const { sessionId, capabilityKey, expiresAt } = message.bundle
  const path = `/application-preview/${sessionId}/${capabilityKey}/site/index.html`
  runner.say({ type: 'preview-installed', requestId: message.requestId, sessionId, expiresAt, path })
}

/**
 * Hosts that get the same factory share their stored reservations, though each call makes new
 * locks.
 */
function hostOf(runner: ScriptedRunner, factory = new IDBFactory(), originTemplate = ORIGINS) {
  const { document, runtimeRelease } = runner.options
  const storageBudget = createPreviewStorageBudget(factory, createLocks())
  return createApplicationPreviewHost({ originTemplate, runtimeRelease, document, storageBudget })
}

const { signal } = new AbortController()
const typesOf = (runner: ScriptedRunner) => runner.heard.map(({ type }) => type)

test('each site gets an origin of its own, and leaves it once', async () => {
  const runner = friendlyRunner()
  const site = await siteOf()
  const preview = await hostOf(runner).open(site, signal)
  expect(preview.url).toMatch(`https://${site.sessionId}.preview.test/application-preview/`)
  // The buffer was transferred to the runner, which leaves a length of zero on this side.
  expect(site.files[0]!.bytes).toHaveLength(0)
  // Both calls get the same promise, so only one release request goes out.
  await Promise.all([preview.release(), preview.release()])
  expect(typesOf(runner)).toEqual(['preview-install', 'preview-release-request'])
})

test('without a place for previews nothing is touched', async () => {
  const runner = friendlyRunner()
  const factory = new IDBFactory()
  const open = vi.spyOn(factory, 'open')
  // The template is checked before the budget is recovered and before a client is made.
  const opening = hostOf(runner, factory, '').open(await siteOf(), signal)
  await expect(opening).rejects.toThrow('SHARED_APPLICATION_PREVIEW_ORIGIN_UNAVAILABLE')
  expect(open).not.toHaveBeenCalled()
  expect(runner.origins).toEqual([])
})

test('who gives up before the site is sent leaves nothing behind', async () => {
  const runner = friendlyRunner()
  const budget = createPreviewStorageBudget(new IDBFactory(), createLocks())
  const user = new AbortController()
  // Aborts exactly between the reservation and the making of a client, where the host looks at the
  // signal again.
  const reserve: typeof budget.reserve = async (lease) => {
    const reservation = await budget.reserve(lease)
    user.abort(new Error('Closed'))
    return reservation
  }
  const options = { ...runner.options, originTemplate: ORIGINS, storageBudget: { ...budget, reserve } }
  await expect(createApplicationPreviewHost(options).open(await siteOf(), user.signal)).rejects.toThrow('Closed')
  expect(runner.origins).toEqual([])
  const release = vi.fn()
  // Recovery would call back for a reservation that was still there. The host has acknowledged
  // this one without asking a runner, since nothing can have been installed.
  await budget.recover(ORIGINS, release)
  expect(release).not.toHaveBeenCalled()
})

test('a runner that can’t release what it shows gets no site', async () => {
  const runner = friendlyRunner({ previewReleaseAcknowledgement: false })
  const opening = hostOf(runner).open(await siteOf(), signal)
  await expect(opening).rejects.toThrow('SHARED_APPLICATION_PREVIEW_OWNER_UNAVAILABLE')
  // The refusal comes after the handshake but before the host notes that a site may be installed,
  // so not even a release request is sent.
  expect(runner.heard).toEqual([])
})

test('nobody cleans up after a site that hangs before the engine has ended it', async () => {
  const runner = friendlyRunner()
  const reservation = { acknowledge: vi.fn(async () => {}), abandon: vi.fn(async () => {}) }
  const storageBudget = { recover: async () => {}, reserve: async () => reservation }
  const host = createApplicationPreviewHost({ ...runner.options, originTemplate: ORIGINS, storageBudget })
  const preview = await host.open(await siteOf(), signal)
  // Only now, so that opening still runs on real time.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  runner.answer = () => {}
  // Attached before the clock moves, so that the rejection is handled when it comes.
  const releasing = expect(preview.release()).rejects.toThrow('timed out')
  await vi.advanceTimersByTimeAsync(10_000)
  await releasing
  expect(reservation.abandon).not.toHaveBeenCalled()
  // The host's 4000 ms start when the release fails, so the reservation is abandoned by 14,000 ms
  // and not together with the failure.
  await vi.advanceTimersByTimeAsync(4000)
  expect(reservation.abandon).toHaveBeenCalledOnce()
  expect(reservation.acknowledge).not.toHaveBeenCalled()
})

test('what a runner may have kept is released before the next site comes', async () => {
  const runner = friendlyRunner()
  const factory = new IDBFactory()
  const site = await siteOf()
  // Refuses install and release alike. The type of the refused message becomes the text of the
  // error, which tells the two causes apart.
  runner.answer = ({ type, ...message }) => {
    runner.say({ ...message, type: 'preview-error', code: 'broken', message: type })
  }
  await expect(hostOf(runner, factory).open(site, signal)).rejects.toMatchObject({
    code: 'SHARED_APPLICATION_PREVIEW_CLEANUP_UNCONFIRMED',
    causes: [new Error('broken: preview-install'), new Error('broken: preview-release-request')],
  })

  runner.answer = (message) => agree(runner, message)
  runner.heard.length = 0
  const next = await siteOf()
  await hostOf(runner, factory).open(next, signal)
  expect(runner.heard).toMatchObject([
    { type: 'preview-release-request', sessionId: site.sessionId },
    { type: 'preview-install', bundle: { sessionId: next.sessionId } },
  ])
  expect(runner.origins.map((origin) => origin.slice(8, 44))).toEqual(
    [site, site, next].map(({ sessionId }) => sessionId),
  )
})
