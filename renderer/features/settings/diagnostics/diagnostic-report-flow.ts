/*
 * Drives a diagnostic report from collecting to sending or saving, and exposes state, message and
 * form for display. Uploading, saving and cancelling each open an `Action` with `begin`, which
 * makes the previous one void. After a wait, the running steps call `check` or `isNewest`, so a
 * late answer can't overwrite what came after. The collected report stays in `report` between
 * attempts, so a retry continues with the same id.
 */
import type { DiagnosticReport } from '@quillstead/types/diagnostic-reports'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { copyTextToClipboard } from '../../../shell/support/clipboard.ts'
import {
  DiagnosticReportError,
  readReportArchive,
  requestReport,
  type CallDiagnosticService,
  type ReportText,
  type ServerReport,
} from './diagnostic-report-client.ts'

export type ReportState =
  | 'idle'
  | 'collecting'
  | 'uploading'
  | 'checking'
  | 'exporting'
  | 'cancelling'
  | 'ready'
  | 'complete'
  | 'error'

const BUSY_STATES: readonly ReportState[] = ['collecting', 'uploading', 'checking', 'exporting', 'cancelling']
/**
 * With the delay below, about 60 seconds of waiting, plus the time the requests take.
 */
const MAX_CHECKS = 30
const CHECK_DELAY_MS = 2000

/** One thing that the user does. The next one makes it void, and so does another account. */
interface Action {
  isNewest(): boolean
  /** Throws when it is void. */
  check(): void
}

/** Makes a diagnostic report, sends it or saves it. Everything that fails ends as a message. */
export function useDiagnosticReport(call: CallDiagnosticService, accountId: () => string | undefined) {
  const state = ref<ReportState>('idle')
  const report = shallowRef<DiagnosticReport>()
  const message = ref<ReportText>()
  const isCopied = ref(false)
  const form = reactive({ description: '', occurredAt: '', windowHours: 1 as 1 | 24, consent: false })
  const isBusy = computed(() => BUSY_STATES.includes(state.value))
  let actions = 0
  let isDisposed = false

  function begin(): Action {
    // If this is action 3, the next `begin` raises the counter to 4 and action 3 is no longer the
    // newest.
    const own = ++actions
    const account = accountId()
    const isNewest = () => !isDisposed && own === actions
    return {
      isNewest,
      check() {
        // The account is compared directly as well, so a change counts even before the watcher
        // below has run.
        if (!isNewest() || accountId() !== account) throw new DiagnosticReportError('operationCancelled')
      },
    }
  }

  function fail(error: unknown, { isNewest }: Action, otherwise: ReportText) {
    // A void action fails silently, as the state now belongs to its successor.
    if (!isNewest()) return
    // It was made for something else meanwhile, and the next try has to collect anew.
    if (codeOf(error) === 'DIAGNOSTIC_REPORT_MISSING') report.value = undefined
    state.value = 'error'
    message.value = messageFor(error) ?? otherwise
  }

  async function collectOrReuse({ check }: Action): Promise<DiagnosticReport> {
    // After "complete" the local copy has been discarded, so another upload or export collects a
    // new one.
    if (report.value && state.value !== 'complete') return report.value
    state.value = 'collecting'
    const { windowHours } = form
    const occurredAt = occurredAtOf(form)
    const payload = { windowHours, ...(occurredAt && { occurredAt }) }
    const answer = await call('collect', payload)
    check()
    return (report.value = answer.report)
  }

  async function upload() {
    // Held for the whole upload, so that every request names the account that gave its consent.
    const account = accountId()
    if (isBusy.value || !form.consent || !account) return
    const action = begin()
    message.value = undefined
    isCopied.value = false
    try {
      const collected = await collectOrReuse(action)
      state.value = 'uploading'
      await send(collected, action, account)
    } catch (error) {
      // The state still tells which step failed: "collecting" is left only once there is a report.
      fail(error, action, state.value === 'collecting' ? 'collectFailed' : 'uploadUnconfirmed')
    }
  }

  async function send(collected: DiagnosticReport, { check }: Action, account: string) {
    const { id } = collected
    const get = () => requestReport(call, 'get', { id, accountId: account })
    // An earlier attempt may have created the report already. Asking first lets a retry pick it up
    // instead of creating it twice.
    let known = await get()
    check()
    if (!known) {
      // These two fields are left out of what is sent.
      const { eventCount: _count, omissions: _omissions, ...facts } = collected
      const body = { ...facts, description: form.description, occurred_at: occurredAtOf(form) ?? null }
      known = await requestReport(call, 'create', { body, accountId: account })
      check()
      if (!known) throw new DiagnosticReportError('createFailed')
    }
    if (await isTaken(known)) return
    // Any other status means there is nothing to upload, and only the checking remains.
    if (known.status === 'pending') {
      const archive = await readReportArchive(call, collected, check)
      // Should the answer be undefined, the status known before stays in use.
      known = (await requestReport(call, 'upload', { id, body: archive, accountId: account })) ?? known
      check()
    }
    state.value = 'checking'
    if (await isTaken(known)) return
    for (let checks = 0; checks < MAX_CHECKS; checks++) {
      await new Promise((resolve) => setTimeout(resolve, CHECK_DELAY_MS))
      check()
      const current = await get()
      check()
      // A report that isn't found at the moment doesn't end the checking. The next round asks
      // again.
      if (current && (await isTaken(current))) return
    }
    // Not a failure: the report is kept, and another upload starts by asking for its status.
    state.value = 'ready'
    message.value = 'processing'
  }

  /** Then it is done here as well. */
  async function isTaken({ status }: ServerReport): Promise<boolean> {
    // Thrown rather than returned, so it ends the upload through `fail` with its own message.
    if (status === 'failed' || status === 'expired') throw new DiagnosticReportError('invalidReport')
    if (status !== 'ready') return false
    state.value = 'complete'
    message.value = 'submitted'
    // The local copy goes with the application at the latest.
    await call('discard').catch(() => {})
    return true
  }

  async function save() {
    if (isBusy.value) return
    const action = begin()
    message.value = undefined
    try {
      const { id } = await collectOrReuse(action)
      state.value = 'exporting'
      const { saved } = await call('export', { id })
      action.check()
      // Applies even if the user closed the dialog without saving. The report is still held and
      // can be sent or saved.
      state.value = 'ready'
      message.value = saved ? 'saved' : 'saveCancelled'
    } catch (error) {
      fail(error, action, 'exportFailed')
    }
  }

  async function cancel() {
    // Deliberately not blocked by `isBusy`. It voids the running upload or export, whose next
    // check then throws without showing anything.
    const { isNewest } = begin()
    const account = accountId()
    const id = report.value?.id
    state.value = 'cancelling'
    let outcome: ReportText = 'cancelled'
    try {
      // The local work is stopped before the report is withdrawn. A report that the service
      // doesn't know counts as withdrawn.
      await call('cancel')
      if (id && account) await requestReport(call, 'withdraw', { id, accountId: account })
    } catch {
      outcome = 'cancelUnconfirmed'
    }
    if (!isNewest()) return
    message.value = outcome
    // Dropped even if the withdrawal couldn't be confirmed, so the next attempt collects anew.
    report.value = undefined
    state.value = 'idle'
  }

  async function collectAgain() {
    if (state.value !== 'complete') {
      await cancel()
    } else {
      // A report that has been submitted is only discarded locally. Going through `cancel` would
      // withdraw it.
      const { isNewest } = begin()
      const isDiscarded = await call('discard').then(
        () => true,
        () => false,
      )
      // If discarding fails, the finished report stays on display.
      if (!isDiscarded || !isNewest()) return
      report.value = undefined
      state.value = 'idle'
    }
    message.value = undefined
  }

  async function copyId() {
    try {
      await copyTextToClipboard(report.value?.id ?? '')
      isCopied.value = true
    } catch {
      message.value = 'copyFailed'
    }
  }

  /** One that was collected before this was shown. */
  async function findHeldReport() {
    const { isNewest } = begin()
    const answer = await call('status').catch(() => undefined)
    // Anything the user started meanwhile takes precedence over the report found.
    if (!answer?.report || !isNewest()) return
    report.value = answer.report
    state.value = 'ready'
  }
  void findHeldReport()

  watch(accountId, (_account, before) => {
    // A sign-in that has just been verified is nobody else's.
    if (before === undefined) return
    // Voids whatever runs for the previous account before its report and message are cleared.
    begin()
    report.value = undefined
    message.value = undefined
    state.value = 'idle'
    // Not awaited, and a failure is ignored, because the display has already been reset.
    void call('cancel').catch(() => {})
  })
  onScopeDispose(() => (isDisposed = true))

  return { state, report, message, isCopied, form, isBusy, upload, save, cancel, collectAgain, copyId }
}

function occurredAtOf({ occurredAt }: { occurredAt: string }): string | undefined {
  // The form's time is read as local time and sent in UTC: 10:00 two hours ahead of UTC becomes
  // 08:00. Empty gives undefined, and a text that isn't a date throws, which the callers turn into
  // a message.
  return occurredAt ? new Date(occurredAt).toISOString() : undefined
}

const SERVICE_REFUSALS: Partial<Record<string, ReportText>> = {
  DIAGNOSTIC_BUSY: 'busy',
  DIAGNOSTIC_TIME_INVALID: 'invalidTime',
  DIAGNOSTIC_ACCOUNT_CHANGED: 'operationCancelled',
}

function messageFor(error: unknown): ReportText | undefined {
  // Undefined for an unknown error, for which `fail` uses the message of the step that failed.
  return error instanceof DiagnosticReportError ? error.code : SERVICE_REFUSALS[codeOf(error) ?? '']
}
