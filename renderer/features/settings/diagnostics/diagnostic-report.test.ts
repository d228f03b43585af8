/*
 * Checks how a diagnostic report is collected, read, uploaded, saved and cancelled, with scripted
 * answers in place of the shell and the service. The first tests bind the client to a plain
 * sign-in object and compare the operations that reach a fake desktop bridge, since the order of
 * bind and other operations is what counts there. The later ones open the whole flow through
 * openPanel, which records calls by operation name, and then compare its state, its message and
 * those calls. The last test feeds the summary builder directly.
 */
import type { DiagnosticReport } from '@quillstead/types/diagnostic-reports'
import { flushPromises } from '@vue/test-utils'
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { installDesktopBridge } from '../../../shell/bridge/desktop-bridge.fixture.ts'
import { bindDiagnosticService, readReportArchive, type CallDiagnosticService } from './diagnostic-report-client.ts'
import { useDiagnosticReport } from './diagnostic-report-flow.ts'
import { buildDiagnosticsSummary } from './diagnostics-summary.ts'

beforeAll(() => {
  // The page's engine has it, Node not yet.
  Uint8Array.fromBase64 ??= (text) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))
})
// With setTimeout alone replaced, promise callbacks still run by themselves, while a wait between
// two polls ends only when a test advances the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout'] }))

/**
 * The size matches the four bytes of piece(4), the default answer to a read, so the archive is
 * complete after one piece.
 */
const collected: DiagnosticReport = {
  id: 'r1',
  size_bytes: 4,
  product: 'desktop',
  version: '1',
  build: 'b',
  eventCount: 7,
  omissions: ['desktop: 1 lines'],
}
/**
 * The claimed count and the real length can be set apart: piece(2, 3) says two bytes but carries
 * three.
 */
const piece = (bytes: number, length = bytes) => ({ data: btoa('\0'.repeat(length)), bytes })

/**
 * The sign-in object is handed over by reference and returned too, so a test can change the
 * account after binding and see what the next call makes of it.
 */
function bound(signIn: Partial<Parameters<typeof bindDiagnosticService>[0]>) {
  const auth = { token: '', refreshToken: 'r', isAuthenticated: false, hasStoredSession: false, ...signIn }
  const { calls } = installDesktopBridge(() => ({}))
  // Reading also empties the record, so an expectation covers just what was sent since the
  // previous look.
  const sent = () => calls.splice(0).map(({ payload }) => payload as { op: string; session?: object | null })
  return { auth, sent, call: bindDiagnosticService(auth) }
}

test('a sign-in that is still being verified is never taken away', async () => {
  // A token and a stored session exist, yet isAuthenticated is false. In that state no bind may go
  // out, not even one with a null session, because that would drop a sign-in that may still prove
  // good.
  const { auth, call, sent } = bound({ token: 'a', hasStoredSession: true })
  await call('status')
  expect(sent()).toEqual([{ op: 'status' }])
  auth.isAuthenticated = true
  // Two calls start together, but a single bind must precede both of them.
  await Promise.all([call('collect', { windowHours: 1 }), call('status')])
  const session = expect.objectContaining({ accessToken: 'a', refreshToken: 'r' }) as object
  expect(sent()).toEqual([{ op: 'bind', session }, { op: 'collect', windowHours: 1 }, { op: 'status' }])

  // After signing out, cancel goes through without a bind, whereas the next status first binds a
  // null session.
  Object.assign(auth, { token: '', isAuthenticated: false, hasStoredSession: false })
  await call('cancel')
  await call('status')
  expect(sent()).toEqual([{ op: 'cancel' }, { op: 'bind', session: null }, { op: 'status' }])
})

test('nothing is done for one account in the name of another', async () => {
  const { auth, call, sent } = bound({ token: 'a', isAuthenticated: true, hasStoredSession: true })
  // The answer is deliberately not awaited: the token changes while the bind is still under way.
  // The call must then reject, and collect must not follow the bind that carried the old token.
  const answer = call('collect', { windowHours: 1 })
  auth.token = 'b'
  await expect(answer).rejects.toMatchObject({ code: 'DIAGNOSTIC_ACCOUNT_CHANGED' })
  expect(sent().map(({ op }) => op)).toEqual(['bind'])
})

// Sizes of 0 and of 25 MiB plus one byte (26,214,401) are refused before anything is read. The
// other rows allow one read, whose answer is empty, contradicts its own byte count, or brings 5
// bytes for an archive of 4.
test.each([
  ['invalidArchive', 0, piece(1)],
  ['invalidArchive', 25 * 1024 * 1024 + 1, piece(1)],
  ['readFailed', 4, piece(0)],
  ['readFailed', 4, piece(2, 3)],
  ['readFailed', 4, piece(5)],
])('an archive is refused as %s: of %i bytes, with %j', async (code, size_bytes, answer) => {
  const call = vi.fn().mockResolvedValue(answer)
  await expect(readReportArchive(call, { ...collected, size_bytes }, () => {})).rejects.toMatchObject({ code })
  expect(call).toHaveBeenCalledTimes(code === 'readFailed' ? 1 : 0)
})

/**
 * Handlers are looked up by operation name. One that throws stands for a refusal, and an operation
 * without a handler is answered with an empty object.
 */
type Answers = Partial<Record<string, (payload: Partial<Record<string, unknown>>) => unknown>>

/**
 * Opens the flow for the account 'ann' and waits until its first work has settled, so tests start
 * from a quiet state. The caller's answers override the defaults, which collect a report and read
 * it in one piece.
 */
async function openPanel(answers: Answers) {
  const calls: [op: string, payload?: object][] = []
  const known: Answers = { collect: () => ({ report: collected }), read: () => piece(4), ...answers }
  const call = (async (op: string, payload?: object) => {
    // Recorded before the answer is made, so a handler that counts the requests already finds its
    // own among them.
    calls.push([op, payload])
    return known[op]?.(payload as Partial<Record<string, unknown>>) ?? {}
  }) as CallDiagnosticService
  const account = ref<string | undefined>('ann')
  // The scope stands in for a component: stopping it when the test ends also stops the watchers
  // that the flow has set up, so they can't react during a later test.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const flow = scope.run(() => useDiagnosticReport(call, () => account.value))!
  await flushPromises()
  const requests = () => calls.filter(([op]) => op === 'request').map(([, payload]) => payload as { kind: string })
  return { flow, account, calls, requests }
}

test('an upload makes the report where there is none, sends it, and waits until it is taken', async () => {
  const statuses = ['pending', 'scanning', 'scanning', 'ready']
  const { flow, requests, calls } = await openPanel({
    // The first get finds no report. The four requests after it use up the list in turn: create
    // gets 'pending', upload 'scanning', and the two polls 'scanning' and 'ready'. The handler may
    // refer to requests because nothing is requested while the panel is still opening.
    request: ({ kind }) =>
      requests().length === 1 && kind === 'get' ? { status: 404 } : { status: 200, data: { status: statuses.shift() } },
  })
  // Consent has not been given yet, so this attempt must not reach the service at all.
  await flow.upload()
  expect(requests()).toEqual([])
  flow.form.consent = true
  flow.form.description = 'It hung'
  const uploading = flow.upload()
  // The upload can't be awaited first: its polls wait on the faked setTimeout and would never go
  // on without this.
  await vi.advanceTimersByTimeAsync(4000)
  await uploading
  expect([flow.state.value, flow.message.value, calls.at(-1)?.[0]]).toEqual(['complete', 'submitted', 'discard'])
  expect(requests().map(({ kind }) => kind)).toEqual(['get', 'create', 'upload', 'get', 'get'])
  const { eventCount: _, omissions: __, ...facts } = collected
  expect(requests()[1]).toMatchObject({ body: { ...facts, description: 'It hung', occurred_at: null } })

  // The uploaded report was discarded, so saving has to collect a second one.
  await flow.save()
  expect(calls.filter(([op]) => op === 'collect')).toHaveLength(2)
})

test.each([
  [{ status: 429 }, 'rateLimited'],
  [{ status: 503 }, 'serviceUnavailable'],
  [{ status: 403 }, 'sessionExpired'],
  [{ status: 409 }, 'reportProcessing'],
  [{ status: 200 }, 'uploadUnconfirmed'],
  [{ status: 200, data: { status: 'expired' } }, 'invalidReport'],
])('an upload that is answered %j ends as %s', async (answer, message) => {
  // Every request gets the same answer, so the row decides the outcome however far the upload
  // comes. A 200 without data counts as unconfirmed, not as success.
  const { flow } = await openPanel({ request: () => answer })
  flow.form.consent = true
  await flow.upload()
  expect([flow.state.value, flow.message.value]).toEqual(['error', message])
})

test('a report is saved without an account; what the service refuses is told, and a lost report made anew', async () => {
  // Builds a handler that throws when called; as the fake call is async, the flow sees a rejected
  // promise carrying that code.
  const refuse = (code: string) => () => {
    throw Object.assign(new Error(code), { code })
  }
  const answers: Answers = { export: () => ({ saved: false }) }
  const { flow, account, calls } = await openPanel(answers)
  // Saving needs no account. The export answers saved: false, which ends as a cancelled save and
  // not as an error.
  account.value = undefined
  await flushPromises()
  Object.assign(answers, { collect: refuse('DIAGNOSTIC_TIME_INVALID') })
  await flow.save()
  expect(flow.message.value).toBe('saveCancelled')

  const busy = await openPanel({ collect: refuse('DIAGNOSTIC_BUSY') })
  await busy.flow.save()
  expect(busy.flow.message.value).toBe('busy')
  // Here collecting works but the export finds no report. Two saves must therefore collect twice,
  // since a report reported missing can't be used again.
  const lost = await openPanel({ export: refuse('DIAGNOSTIC_REPORT_MISSING') })
  for (let time = 0; time < 2; time++) await lost.flow.save()
  expect(lost.flow.message.value).toBe('exportFailed')
  expect(lost.calls.filter(([op]) => op === 'collect')).toHaveLength(2)
  expect(calls.filter(([op]) => op === 'collect')).toHaveLength(1)
})

test('cancelling silences what was running, and a sign-in that has just been verified disturbs nothing', async () => {
  // Keeps the collecting open until the test settles it, so that the cancelling falls in the
  // middle of the save.
  const collecting = Promise.withResolvers<object>()
  const { flow, account, calls } = await openPanel({
    collect: () => collecting.promise,
    status: () => ({ report: null }),
  })
  const saving = flow.save()
  await flushPromises()
  const cancelling = flow.cancel()
  // The interrupted save now fails, and that failure must not replace the 'cancelled' message or
  // leave the flow in an error state.
  collecting.reject(new Error('cancelled'))
  await Promise.all([saving, cancelling])
  expect([flow.state.value, flow.message.value]).toEqual(['idle', 'cancelled'])

  const opened = await openPanel({ status: () => ({ report: collected }) })
  expect(opened.flow.state.value).toBe('ready')
  // A report found on opening belongs to 'ann'. Changing to another account drops it and ends with
  // a cancel to the service.
  opened.account.value = 'bea'
  await flushPromises()
  expect([opened.flow.report.value, opened.calls.at(-1)?.[0]]).toEqual([undefined, 'cancel'])
  account.value = undefined
  await flushPromises()
  // Counted after the sign-out has settled, so the comparison covers just the step from no account
  // to 'ann', which must send nothing.
  const before = calls.length
  account.value = 'ann'
  await flushPromises()
  expect(calls.length).toBe(before)
})

test('the summary counts, and names nothing', () => {
  // The process has a pid but isn't ready, hence one running service and none healthy. The two
  // privacy marks come from the live recorders, as no snapshots are passed in.
  const summary = buildDiagnosticsSummary({
    runtimeStatus: { ready: false, process: { pid: 7, restartCount: 2 } },
    workspaces: [{ kind: 'default' }, { kind: 'local' }],
    generatedAt: 'now',
  })
  expect(summary).toMatchObject({
    formatVersion: 3,
    generatedAt: 'now',
    application: null,
    localServices: { running: 1, healthy: 0, longestIdleMs: 0, restartCount: 2 },
    workspaces: { total: 2, default: 1, local: 1 },
    conversationExperience: { privacy: 'content_free_hashed_identifiers' },
    rendererPerformance: { privacy: 'content_free_metric_names_only' },
  })
})
