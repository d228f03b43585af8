/*
 * Stands in for the desktop with a bridge that answers commands from sample workspaces,
 * conversations and automation goals. The goals grow out of the short table TASKS, and a task's
 * position there decides some of its traits: the second writes to the archived conversation, the
 * last is switched off. Times are counted from one fixed moment, so the distances between them
 * stay the same on every run. `playShell` has to be called before the page sends its first
 * command.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import { catalogPage, catalogRow, idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'

const HOME = '/Users/mara'
const READY = { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'sample', restartCount: 0 } }
/**
 * Months count from zero, so 2 is March. The hour is in the browser's own time zone.
 */
const NOW = new Date(2026, 2, 10, 14, 20).getTime()
/**
 * The order matters: the default workspace is later taken as the third entry. The values link
 * tasks to workspaces.
 */
const FOLDERS = { 'Harbour Street': '1', Studio: '2', 'Default workspace': '3' }
const workspaces = Object.entries(FOLDERS).map(([name, runtimeScopeId]) => ({
  id: `workspace-${runtimeScopeId}`,
  kind: name === 'Default workspace' ? 'default' : 'local',
  name,
  path: `${HOME}/${name}`,
  runtimeScopeId,
}))

const cron = (value: string) => ({ case: 'cronExpression', value })
/**
 * Six hours, for example, become 21_600_000 ms.
 */
const every = (hours: number) => ({
  case: 'interval',
  value: { everyMillis: BigInt(hours * 3_600_000), anchorUnixMs: BigInt(NOW) },
})
const once = { case: 'onceAtUnixMs', value: BigInt(NOW + 3 * 86_400_000) }

/** Name, folder, schedule, status of the last run, hours since it. The second writes to an archived conversation. */
const TASKS: [string, keyof typeof FOLDERS, object, number | undefined, number][] = [
  ['Sort the morning post', 'Studio', cron('30 7 * * *'), 4, 7],
  ['Remind Jonas and Selma about the open studio', 'Studio', once, undefined, 0],
  ['Watch the fares to Lisbon', 'Default workspace', every(6), 5, 2],
  ['Frost warning for the lime plaster', 'Harbour Street', every(1), 4, 0.3],
  ['Invoice reminders', 'Studio', cron('0 9 * * 1'), 4, 29],
  ['Back up the scans', 'Studio', cron('0 22 * * 1-5'), 6, 16],
  ['VAT figures of the month', 'Studio', cron('0 8 1 * *'), 4, 222],
  ['Prices for reclaimed floorboards', 'Harbour Street', every(24), 4, 572],
]

/**
 * The runs below use the numbers 0 to 7, so 99 can't meet one of their conversations.
 */
const ARCHIVED = idOf(99)
/** The fourth task has a question. */
const WAITING = catalogRow(3, { title: 'Frost warning', actions: ['user_input'] })

const goals = TASKS.map(([name, folder, schedule, status, hoursAgo], index) => {
  const isOff = index === TASKS.length - 1
  // Each task is a minute older than the one before it, so no two share a time.
  const createdAtUnixMs = BigInt(NOW - index * 60_000)
  // Hours may be fractions, such as 0.3 for 1_080_000 ms. BigInt throws on a number that isn't
  // whole, so the result is rounded down first.
  const lastRun = BigInt(Math.floor(NOW - hoursAgo * 3_600_000))
  const goalId = `goal-${index}`
  const times = { scheduledAtUnixMs: lastRun, createdAtUnixMs: lastRun, updatedAtUnixMs: lastRun }
  // Only a run with status 5 carries an error. The fourth task has index 3, the number that
  // WAITING is made with.
  const run = { conversationId: idOf(index), ...(status === 5 && { error: 'UNAUTHENTICATED' }) }
  // Spreading false or undefined adds nothing. So the task without a last run has neither its time
  // nor an occurrence, and the one that is off has no next run. A goal that is on needs its next
  // run, because the client's decoder refuses it otherwise.
  return {
    goalId,
    revision: 1n,
    ownerPrincipalId: 'mara',
    targetAgentId: 'agent',
    status: isOff ? 2 : 1,
    name,
    description: '',
    objective: new TextEncoder().encode(
      'Read the mail that came since yesterday. Put invoices into the folder Invoices, write drafts for everything ' +
        'that needs no decision of mine, and list the rest with one line each.',
    ),
    constraints: [],
    successMetrics: [],
    priority: 2,
    schedule: { schedule },
    execution: {
      requestedModelClass: 'chat.balanced',
      workspaceId: FOLDERS[folder],
      ...(index === 1 ? { sessionTarget: 1, conversationId: ARCHIVED } : { sessionTarget: 2 }),
      approvalPolicy: index === 0 ? 3 : 1,
    },
    concurrencyPolicy: 1,
    latenessPolicy: 2,
    latenessWindowMillis: 86_400_000n,
    retry: { maxAttempts: 3, baseBackoffMillis: 1000n, factor: 2, maxBackoffMillis: 60_000n },
    timezone: 'Europe/Stockholm',
    deleteAfterRun: false,
    createdAtUnixMs,
    updatedAtUnixMs: createdAtUnixMs,
    ...(!isOff && { nextRunAtUnixMs: BigInt(NOW + 3_600_000) }),
    ...(status && {
      lastRunAtUnixMs: lastRun,
      latestOccurrence: { occurrenceId: `run-${index}`, goalId, status, claimAttempt: 1, ...times, ...run },
    }),
  }
})

/** Gives the page a shell on Mara's computer. With "unarchived", the archived conversation is so only after `archive()`. */
export function playShell(state: string): void {
  // What the catalog answers for the archived conversation; an empty list means that it is
  // archived. The answer reads this variable on each call, so `archive()` counts from the next
  // question on.
  let open = state === 'unarchived' ? [catalogRow(99)] : []
  Object.assign(window, { archive: () => (open = []) })
  const answers: Partial<Record<string, (payload: { options?: { conversation_id?: string } }) => unknown>> = {
    quillstead_workspace_list: () => workspaces,
    quillstead_workspace_default: () => workspaces[2],
    agent_runtime_device_start: () => READY,
    agent_runtime_device_status: () => READY,
    agent_runtime_product_readiness: () => ({ ready: true, identity: null }),
    // A question about the archived conversation gets `open`; any other gets the one that is
    // waiting.
    agent_runtime_product_list_conversation_catalog_v2: ({ options }) =>
      catalogPage(1, options?.conversation_id === ARCHIVED ? open : [WAITING]),
    agent_runtime_automation_list() {
      // The bridge calls this inside an async function, so the page sees a rejected promise.
      if (state === 'failing') throw new Error('The agent isn’t there.')
      return { goals: state === 'empty' ? [] : goals }
    },
  }
  const bridge: Partial<DesktopBridge> = {
    // A command without an entry, or with an empty answer, gives null.
    invokeResult: async (command, payload) => answers[command]?.(payload ?? {}) ?? null,
    // No event ever comes, and ending a subscription does nothing.
    on: () => () => {},
  }
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: bridge })
}
