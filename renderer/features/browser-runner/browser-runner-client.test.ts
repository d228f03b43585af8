/*
 * Tests the client through its public methods, with a scripted runner in place of the frame on the
 * other origin. A test usually starts a call, waits until the runner has heard the message, and
 * lets it answer with the identifiers from that message, or with wrong ones. Checked in this way
 * are the handshake, jobs with their progress, results and timeouts, and the installing and
 * releasing of previews. Much depends on whether a failure ends only one call or the whole client.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { BrowserRunnerClient } from './browser-runner-client.ts'
import { newPreviewSession, type PreviewBundle } from './preview-bundle.ts'
import { fileOf, JOB_ID, jobOf, pythonProgram, resultOf } from './runner-job.fixture.ts'
import type { RunnerCapabilityProbe } from './runner-messages.ts'
import { ScriptedRunner } from './scripted-runner.fixture.ts'

/**
 * Each client from clientOf is kept here until the test is over, so that one whose test failed
 * halfway is disposed as well.
 */
const clients: BrowserRunnerClient[] = []

function clientOf(runner: ScriptedRunner, options = {}): BrowserRunnerClient {
  const client = new BrowserRunnerClient({ ...runner.options, ...options })
  clients.push(client)
  return client
}

afterEach(() => {
  // Splicing empties the list while handing over its clients, so the next test starts with none.
  // Disposing rejects whatever is still open.
  for (const client of clients.splice(0)) client.dispose()
  vi.useRealTimers()
})

// The address must be the bare root of an HTTPS origin other than the page's. A lone question mark
// is a case of its own: URL reports an empty search for it, and only href still shows it. "/"
// resolves against the page and so gives the page's own origin.
test.each([
  ['http://runner.test/', 'must use HTTPS'],
  ['https://runner.test/a', 'exact credential-free origin root'],
  ['https://ann@runner.test/', 'exact credential-free origin root'],
  ['https://runner.test/?', 'exact credential-free origin root'],
  ['/', 'distinct origin'],
])('no runner lives at %s', (runnerUrl, message) => {
  // The location is enough, because the constructor refuses the address before it loads anything.
  const window = { location: new URL('https://app.test/page') } as unknown as Window
  expect(() => new BrowserRunnerClient({ runnerUrl, runtimeRelease: 'a@1', window })).toThrow(message)
})

// The probe changes what the runner says it can do, the acknowledgement how it answers the hello.
// Jobs need at least one engine and no name twice; a preview-only client needs a runner with
// service workers and without engines.
test.each<
  [case_: string, probe: Partial<RunnerCapabilityProbe>, acknowledgement: object, previewOnly: boolean, message: string]
>([
  ['answers an earlier question', {}, { nonce: 'old' }, false, 'acknowledgement mismatch'],
  ['is another release', {}, { runtimeRelease: 'test-runner@2' }, false, 'acknowledgement mismatch'],
  ['speaks another version', {}, { protocolVersion: '2' }, false, 'acknowledgement mismatch'],
  ['runs nothing', { engines: [] }, {}, false, 'probe is unusable'],
  ['names an engine twice', { engines: ['python', 'python'] }, {}, false, 'probe is unusable'],
  ['runs jobs beside web sites', {}, {}, true, 'probe is unusable'],
  ['has no service workers', { engines: [], serviceWorker: false }, {}, true, 'probe is unusable'],
])('nobody speaks with a runner that %s', async (_case, probe, acknowledgement, previewOnly, message) => {
  const runner = new ScriptedRunner(probe)
  runner.acknowledgement = acknowledgement
  const client = clientOf(runner, { previewOnly })
  await expect(client.connect()).rejects.toThrow(message)
  // A failed handshake ends the client for good, so connecting again doesn't start another
  // attempt.
  await expect(client.connect()).rejects.toThrow('is disposed')
  expect(client.connected).toBe(false)
})

test('a job brings its bytes along, and ends with a result that was checked', async () => {
  const runner = new ScriptedRunner()
  const client = clientOf(runner)
  const program = await pythonProgram()
  // They lie in a buffer with other bytes, which are nobody's business.
  const whole = new Uint8Array([7, ...program.source.bytes])
  // The source is a view that starts at the second byte of a larger buffer. The client has to copy
  // that part out: had it transferred the buffer itself, whole would be empty afterwards and
  // whole[0] undefined.
  const job = jobOf({ ...program, source: { ...program.source, bytes: whole.subarray(1) } })
  const told: unknown[] = []
  const { result } = client.execute(job, undefined, (progress) => told.push(progress))
  const sent = await runner.hears('job')
  expect(sent.job).toEqual(jobOf(program))
  expect(whole[0]).toBe(7)

  const { requestHash, generation } = sent
  // Progress counts only with the job's own identifiers, a sequence number above the last one, and
  // a sound content. Here the second report repeats 1, the third has a foreign generation, the
  // fourth an unknown phase, and the fifth has 2 bytes transferred of 1. What is refused doesn't
  // use up its number: "collecting" still gets through with 3.
  const report = { type: 'execution-progress', jobId: JOB_ID, generation, requestHash, sequence: 1 }
  runner.say({ ...report, progress: { phase: 'accepted' } })
  runner.say({ ...report, progress: { phase: 'running' } })
  runner.say({ ...report, sequence: 2, generation: 'old', progress: { phase: 'running' } })
  runner.say({ ...report, sequence: 3, progress: { phase: 'dreaming' } })
  runner.say({ ...report, sequence: 3, progress: { phase: 'downloading', transferredBytes: 2, totalBytes: 1 } })
  runner.say({ ...report, sequence: 3, progress: { phase: 'collecting' } })
  const expected = await resultOf({ stdoutTail: '1' })
  runner.say({ type: 'result', result: expected })
  // Comes too late to change anything, as the job has ended with the first result.
  runner.say({ type: 'result', result: { ...expected, stdoutTail: '2' } })
  expect(await result).toEqual(expected)
  expect(told).toEqual([{ phase: 'accepted' }, { phase: 'collecting' }])
})

test('a result that was made up fails the job', async () => {
  const runner = new ScriptedRunner()
  const { result } = clientOf(runner).execute(jobOf(await pythonProgram()))
  await runner.hears('job')
  // The tail is replaced after the fixture has made the result, so its hash no longer fits the
  // content.
  runner.say({ type: 'result', result: { ...(await resultOf()), stdoutTail: 'made up' } })
  await expect(result).rejects.toMatchObject({ code: 'runner_result_hash_mismatch' })
})

test('a job that is cancelled before it is sent never reaches the runner', async () => {
  const runner = new ScriptedRunner()
  const client = clientOf(runner)
  const { result, cancel } = client.execute(jobOf(await pythonProgram()))
  // Cancelled in the same turn, before the connection stands and the job could be sent.
  cancel()
  await expect(result).rejects.toMatchObject({ name: 'AbortError' })
  await client.connect()
  // Replaces the first zero only, which is enough for another id.
  const next = client.execute({ ...jobOf(await pythonProgram()), jobId: JOB_ID.replace('0', '1') })
  await runner.hears('job')
  // One message means that neither the cancelled job nor a cancellation of it was sent.
  expect(runner.heard).toHaveLength(1)
  // This job never gets a result. It is rejected when the client is disposed after the test, and
  // somebody has to handle that.
  next.result.catch(() => {})
})

test('jobs that a reload has cut off say whether they may have run, and the next one goes on', async () => {
  const runner = new ScriptedRunner()
  const client = clientOf(runner)
  const { result } = client.execute(jobOf(await pythonProgram()))
  await runner.hears('job')
  // The job has been heard by now, so it may have run: dispatched is true. The next one is cut off
  // before it is sent and can be repeated without running twice.
  runner.load()
  await expect(result).rejects.toMatchObject({ code: 'runner_reloaded', dispatched: true })

  const waiting = client.execute(jobOf(await pythonProgram())).result
  runner.load()
  await expect(waiting).rejects.toMatchObject({ code: 'runner_reloaded', dispatched: false })
  await client.connect()
  // One nonce for each load, the first and the two reloads, so that an answer to an earlier hello
  // can't pass for a new one.
  expect(new Set(runner.hellos.map(({ nonce }) => nonce)).size).toBe(3)
})

// A runner with executionLifecycle has to acknowledge the job first; without it the client waits
// for the end of the job, and after a cancellation for the answer to that. In each case the job
// was sent, so nobody knows whether it ran.
test.each([
  ['job_ack_timeout', { executionLifecycle: true }, false, 10_000],
  ['terminal_receipt_unconfirmed', {}, false, 11_000],
  ['cancel_ack_timeout', {}, true, 10_000],
])('a silent runner leaves a job in doubt: %s', async (code, probe, isCancelled, millis) => {
  // Only these two are faked; everything else that the client waits for goes on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const runner = new ScriptedRunner(probe)
  const { result, cancel } = clientOf(runner).execute(jobOf(await pythonProgram()))
  const failure = expect(result).rejects.toMatchObject({ code, dispatched: true })
  await vi.waitFor(() => expect(runner.heard).toHaveLength(1))
  if (isCancelled) cancel()
  await vi.advanceTimersByTimeAsync(millis)
  await failure
  // The runner is told to stop the job, also where the caller hasn't cancelled.
  await runner.hears('cancel')
})

test('a runner that sees to a job itself may take any time', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const runner = new ScriptedRunner({ runtimeOwnedLiveness: true })
  // The probe and the job both have to ask for this. A whole day, 86,400,000 ms, then passes
  // without a timeout of the client.
  const job = jobOf(await pythonProgram(), { executionLifetime: 'runtime-activity' })
  const { result } = clientOf(runner).execute(job)
  await runner.hears('job')
  await vi.advanceTimersByTimeAsync(86_400_000)
  runner.say({ type: 'result', result: await resultOf() })
  expect((await result).status).toBe('completed')
})

test('a script that wants packages needs a runner that has them', async () => {
  const runner = new ScriptedRunner()
  const client = clientOf(runner)
  const job = jobOf(await pythonProgram('# /// script\n# dependencies = ["rich"]\n# ///'))
  // The refusal arrives through the result and concerns this job alone: the same client goes on to
  // judge the next one.
  await expect(client.execute(job).result).rejects.toThrow('Python dependency environments')
  const other = jobOf({ kind: 'python-environment', spec: { requirements: [] }, scopeKey: 'a'.repeat(64) })
  await expect(client.execute(other).result).rejects.toThrow('engine is not installed')
})

/**
 * A lazy file is one without bytes. The space in its name shows where a path is encoded and where
 * it isn't.
 */
async function siteOf(isLazy: boolean): Promise<PreviewBundle> {
  const page = await fileOf('a page.html', '<p>Hello</p>', 'text/html')
  return {
    ...newPreviewSession(60_000),
    entrypoint: page.path,
    sourceRevisionHash: 'a'.repeat(64),
    previewProfile: 'static-safe',
    routing: { mode: 'multi-page' },
    files: [isLazy ? { ...page, bytes: undefined } : page],
  }
}

const forPreviews = { engines: [], previewReleaseAcknowledgement: true, previewWorkerIsolation: true }

test('a site is served at the address that the runner confirms, with its files as they are wanted', async () => {
  const runner = new ScriptedRunner({ ...forPreviews, previewLazyResources: true })
  const client = clientOf(runner, { previewOnly: true })
  const bundle = await siteOf(true)
  const { sessionId, capabilityKey, expiresAt } = bundle
  const { bytes } = await fileOf('', '<p>Hello</p>')
  // Without a reader nobody could supply the lazy file. The client stays usable, and the same
  // bundle is installed next.
  await expect(client.installPreview(bundle)).rejects.toThrow('resource owner is unavailable')

  // The reader gives away a copy, so that the original is still whole for the comparison below.
  const installing = client.installPreview(bundle, async () => bytes.slice())
  const { requestId } = await runner.hears('preview-install')
  const path = `/application-preview/${sessionId}/${capabilityKey}/site/a%20page.html`
  runner.say({ type: 'preview-installed', requestId, sessionId, expiresAt, path })
  expect(await installing).toEqual({ sessionId, expiresAt, url: `https://runner.test${path}` })

  // The path of a resource is the plain name from the bundle, unlike the encoded one in the
  // address.
  runner.say({ type: 'preview-resource-request', requestId: 'a', sessionId, path: 'a page.html' })
  const reply = { type: 'preview-resource-reply', requestId: 'a', sessionId, status: 200, bytes }
  expect(await runner.hears('preview-resource-reply')).toEqual(reply)
  // Thrown before the job is looked at, so an empty object will do.
  expect(() => client.execute({} as never)).toThrow('Preview-only connection')
})

test('an address that the runner has made up is refused', async () => {
  const runner = new ScriptedRunner(forPreviews)
  const bundle = await siteOf(false)
  const installing = clientOf(runner, { previewOnly: true }).installPreview(bundle)
  const { requestId } = await runner.hears('preview-install')
  const { sessionId, expiresAt } = bundle
  // The identifiers are right and only the path is foreign, so it is the path that gets refused.
  runner.say({ type: 'preview-installed', requestId, sessionId, expiresAt, path: '/elsewhere' })
  await expect(installing).rejects.toThrow('acknowledgement is invalid')
})

test('a release waits for the runner, and at most 32 wait', async () => {
  const runner = new ScriptedRunner(forPreviews)
  const client = clientOf(runner, { previewOnly: true })
  await client.connect()
  const releases = Array.from({ length: 32 }, (_, index) => client.releasePreviewAndWait(`${index}`))
  // The 33rd is turned down by the client itself, as the 32 messages heard below confirm.
  await expect(client.releasePreviewAndWait('32')).rejects.toThrow('Too many pending')
  await vi.waitFor(() => expect(runner.heard).toHaveLength(32))
  for (const message of runner.heard) {
    if (message.type !== 'preview-release-request') continue
    const { requestId, sessionId } = message
    // Number 31 gets an error and number 30 the name of another session, which leaves 0 to 29,
    // thirty releases, to succeed. Each answer settles only the release with its requestId.
    if (sessionId === '31') runner.say({ type: 'preview-error', requestId, code: 'busy', message: 'Later' })
    else runner.say({ type: 'preview-released', requestId, sessionId: sessionId === '30' ? 'other' : sessionId })
  }
  const outcomes = (await Promise.allSettled(releases)).map((outcome) =>
    outcome.status === 'rejected' ? (outcome.reason as Error).message : outcome.status,
  )
  const mismatch = 'Original Preview release identity mismatch'
  expect(outcomes).toEqual([...Array<string>(30).fill('fulfilled'), mismatch, 'busy: Later'])
})

test('a failure of the runner ends it, with all that was open', async () => {
  const runner = new ScriptedRunner()
  const client = clientOf(runner)
  const { result } = client.execute(jobOf(await pythonProgram()))
  await runner.hears('job')
  runner.say({ type: 'failure', code: 'broken', message: 'Out of memory' })
  // The client fails its jobs with the runner's own words before it disposes of itself. The other
  // way round, the job would only hear of the disposal.
  await expect(result).rejects.toThrow('broken: Out of memory')
  expect(() => client.execute({} as never)).toThrow()
  await expect(client.connect()).rejects.toThrow('is disposed')
})
