/*
 * Asks the device for due automations, turns each claim into a message through the product port,
 * and reports the run or the failure back. A wake starts a drain: one request, its claims worked
 * on side by side, then a timer for the next wake. At most one drain runs at a time, and wakes
 * that arrive meanwhile collapse into one flag that the drain reads at its end. Ids and
 * idempotency keys derive from the occurrence, so a repeated attempt sends the same ones.
 */
import type { AutomationApprovalPolicy } from '@quillstead/agent-protocol/local_runtime'
import { PRODUCT_SCHEMA } from '@quillstead/agent-runtime-product-client/scalars'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ProductCommandAck, ProductConversation } from '@quillstead/types/conversations'
import type { LedgerPosition } from '@quillstead/types/product-record'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { v5 as nameBasedUuid } from 'uuid'
import { readLedgerCursor } from './product-port/contract/cursors.ts'

export interface AutomationSupervisorOptions {
  runtimeClient: Pick<
    RuntimeServiceClient,
    'automationClaimDue' | 'automationAcknowledgeAdmission' | 'automationFailClaim'
  >
  productPort: AutomationPort
  /** Holds the claims on the device. */
  workerId?: string
  /**
   * The clock and both timer functions can be replaced together, which lets a caller control time
   * completely.
   */
  now?: () => number
  setTimer?: (run: () => void, delayMs: number) => NodeJS.Timeout
  clearTimer?: (timer: NodeJS.Timeout) => void
}

interface AutomationPort {
  getConversation(conversationId: string): Promise<Pick<ProductConversation, 'latest_cursor'>>
  createConversation(request: object, idempotencyKey: string): Promise<Pick<ProductCommandAck, 'last_cursor'>>
  submitMessage(
    conversationId: string,
    request: object,
    idempotencyKey: string,
  ): Promise<Pick<ProductCommandAck, 'resources'>>
  /**
   * Optional, because it is needed only for a claim that replaces a run; such a claim fails when
   * it is absent.
   */
  cancelRun?(runId: string, request: object, idempotencyKey: string): Promise<unknown>
}

/** The device reports a failed claim by its code. */
export class AutomationSupervisorError extends Error {
  override readonly name = 'AutomationSupervisorError'
  readonly code: string

  constructor(code: string) {
    super(code)
    this.code = code
  }
}

/**
 * How long a claim is asked to be held, five minutes, as a bigint in milliseconds.
 */
const CLAIM_LEASE_MS = 300_000n
/**
 * Also the mark of a full page: as many claims as this mean that more may be waiting.
 */
const CLAIM_LIMIT = 8
/**
 * Caps each wait, and is the wait itself when the device names no next due time.
 */
const MAX_WAIT_MS = 60_000
/**
 * Serves twice: as the pause after a failed drain and as the shortest pause before a claim is
 * offered again.
 */
const MIN_RETRY_MS = 1000

/**
 * Runs the automations that are due. The device alone knows which these are: the supervisor asks for them, sends each
 * as a message on the road that the user's messages take, and tells the device how that went.
 */
export class AutomationSupervisor {
  readonly #client: AutomationSupervisorOptions['runtimeClient']
  readonly #port: AutomationPort
  readonly #workerId: string
  readonly #now: () => number
  readonly #setTimer: NonNullable<AutomationSupervisorOptions['setTimer']>
  readonly #clearTimer: (timer: NodeJS.Timeout) => void
  #stopped = true
  #timer: NodeJS.Timeout | null = null
  /** One request for claims and the work on them. Never rejects. */
  #drain: Promise<void> | null = null
  /**
   * A flag and not a count, so any number of wakes during a drain leads to one further request.
   */
  #wakePending = false

  constructor(options: AutomationSupervisorOptions) {
    const { runtimeClient, productPort, workerId = `desktop-automation-${process.pid}` } = options
    // Plain checks at run time, made before any field is set, so a wrong object fails here and not
    // at the first due automation.
    if (typeof runtimeClient?.automationClaimDue !== 'function') refuse('INVALID_RUNTIME_CLIENT')
    if (typeof productPort?.submitMessage !== 'function') refuse('INVALID_PRODUCT_PORT')
    if (!/^[A-Za-z0-9_.:-]{1,255}$/.test(workerId)) refuse('INVALID_WORKER_ID')
    this.#client = runtimeClient
    this.#port = productPort
    this.#workerId = workerId
    this.#now = options.now ?? Date.now
    // Unreferenced, so a waiting timer doesn't keep the process alive.
    this.#setTimer = options.setTimer ?? ((run, delayMs) => setTimeout(run, delayMs).unref())
    this.#clearTimer = options.clearTimer ?? clearTimeout
  }

  start(): void {
    if (!this.#stopped) return
    // Has to come before the wake, which does nothing while stopped. If a drain from before the
    // stop still runs, the wake is only noted and no second drain starts beside it.
    this.#stopped = false
    this.wake()
  }

  /** What is under way runs on. */
  stop(): void {
    this.#stopped = true
    // Without this a wake noted before the stop could outlive it and cause an extra request after
    // a quick restart.
    this.#wakePending = false
    this.#cancelTimer()
  }

  async stopAndDrain(): Promise<void> {
    this.stop()
    await this.#drain
  }

  /** Asks for what is due now, or as soon as the current work is done. */
  wake(): void {
    if (this.#stopped) return
    this.#cancelTimer()
    // The drain awaits at least once before it clears this field, so the assignment comes first
    // and can't overwrite that null with a finished promise.
    if (this.#drain) this.#wakePending = true
    else this.#drain = this.#runDrain()
  }

  async #runDrain(): Promise<void> {
    try {
      this.#wakeAt(await this.#claimAndExecute())
    } catch {
      // What went wrong with a claim is known to the device; a lost connection shows elsewhere.
      this.#wakeAt(this.#now() + MIN_RETRY_MS)
    }
    // Cleared before the pending wake is served; with the field still set, that wake would only be
    // noted again and no drain would follow. The wake also cancels the timer set just above.
    this.#drain = null
    if (this.#wakePending) {
      this.#wakePending = false
      this.wake()
    }
  }

  /** Gives the time of the next request. */
  async #claimAndExecute(): Promise<number> {
    const { claims, nextDueAtUnixMs } = await this.#client.automationClaimDue({
      workerId: this.#workerId,
      leaseMillis: CLAIM_LEASE_MS,
      limit: CLAIM_LIMIT,
    })
    // The claims run concurrently. One that rejects makes the drain fail, and the next request
    // then follows after MIN_RETRY_MS.
    await Promise.all(claims.map((claim) => this.#execute(claim)))
    if (claims.length >= CLAIM_LIMIT) return this.#now()
    // A missing time becomes NaN, fails the integer test and gives the one-minute wait. A time in
    // the past passes through, and the delay is later raised to 0.
    const dueAt = Number(nextDueAtUnixMs ?? NaN)
    return Number.isSafeInteger(dueAt) ? dueAt : this.#now() + MAX_WAIT_MS
  }

  #wakeAt(time: number): void {
    if (this.#stopped) return
    this.#cancelTimer()
    // A due time ten minutes ahead gives 60000 and not 600000, so the device is asked again well
    // before it; a time 1 ms ago gives 0.
    const delay = Math.max(0, Math.min(MAX_WAIT_MS, time - this.#now()))
    this.#timer = this.#setTimer(() => {
      // The timer has fired, so its handle is dropped before the wake looks for one to cancel.
      this.#timer = null
      this.wake()
    }, delay)
  }

  #cancelTimer(): void {
    if (this.#timer) this.#clearTimer(this.#timer)
    this.#timer = null
  }

  /** A claim that can't even be named fails the whole drain, and its lease runs out. Any other failure is reported. */
  async #execute(claim: Claim): Promise<void> {
    // These four checks stand before the try because a failure report needs the occurrence id and
    // the token, and its retry time needs the goal.
    const occurrence = claim.occurrence ?? refuse('INVALID_OCCURRENCE')
    const goal = claim.goal ?? refuse('INVALID_GOAL')
    const occurrenceId = uuid(occurrence.occurrenceId, 'INVALID_OCCURRENCE_ID')
    const claimToken = requireShortText(occurrence.claimToken, 1024, 'INVALID_CLAIM_TOKEN')
    try {
      // Comes first, so when the old run can't be cancelled no new message is sent and the claim
      // is reported as failed.
      if (claim.replaceRunId) await this.#cancelReplacedRun(occurrenceId, claim)
      const cursor = await this.#conversationFor(occurrenceId, goal)
      const conversationId = cursor.conversation_id
      const request = submission(occurrenceId, goal, cursor)
      const { resources } = await this.#port.submitMessage(conversationId, request, `automation:admit:${occurrenceId}`)
      const runId = uuid(resources.find(({ kind }) => kind === 'run')?.id, 'MISSING_RUN_RESOURCE')
      // Inside the try as well: if the acknowledgement fails, the claim is reported as failed
      // although the message was submitted. A later attempt uses the same message id and key.
      await this.#client.automationAcknowledgeAdmission({ occurrenceId, claimToken, conversationId, runId })
    } catch (error) {
      const retryAtUnixMs = retryTime(goal.retry, occurrence.claimAttempt, this.#now())
      await this.#client.automationFailClaim({ occurrenceId, claimToken, error: reportedError(error), retryAtUnixMs })
    }
  }

  async #cancelReplacedRun(occurrenceId: string, { replaceRunId, replaceConversationId }: Claim): Promise<void> {
    if (!this.#port.cancelRun) return refuse('CANCELLATION_ADAPTER_UNAVAILABLE')
    const runId = uuid(replaceRunId, 'INVALID_REPLACE_RUN_ID')
    const conversation_id = uuid(replaceConversationId, 'INVALID_REPLACE_CONVERSATION_ID')
    const request = {
      schema_version: PRODUCT_SCHEMA,
      conversation_id,
      expected_cursor: await this.#latestPosition(conversation_id),
      reason: 'user_requested',
    }
    await this.#port.cancelRun(runId, request, `automation:replace:${occurrenceId}:${runId}`)
  }

  /** The end of the conversation that the message goes to. */
  async #conversationFor(occurrenceId: string, { execution, name }: Goal): Promise<LedgerPosition> {
    // A missing execution and a missing target both arrive as undefined. An unknown number, such
    // as 3, falls through to the default and is refused.
    switch (execution?.sessionTarget) {
      case undefined:
        return refuse('INVALID_EXECUTION')
      case OWN_CONVERSATION:
        return this.#latestPosition(uuid(execution.conversationId, 'INVALID_CONVERSATION_ID'))
      // The id is a version 5 UUID with the occurrence as its namespace, so it is computed anew
      // each time and needs no storage. It also differs from the message id, which is the
      // occurrence id itself.
      case NEW_CONVERSATION: {
        // The same at each attempt: under the same key another conversation would be refused.
        const conversation_id = nameBasedUuid('conversation', occurrenceId)
        // An absent or empty workspaceId spreads to nothing, so the field is left out of the
        // request.
        const request = {
          schema_version: PRODUCT_SCHEMA,
          conversation_id,
          kind: 'automation',
          title: requireShortText(name, 500, 'INVALID_GOAL_NAME'),
          ...(execution.workspaceId && { workspace_id: execution.workspaceId }),
        }
        const key = `automation:conversation:${occurrenceId}`
        return position((await this.#port.createConversation(request, key)).last_cursor, conversation_id)
      }
      default:
        return refuse('INVALID_SESSION_TARGET')
    }
  }

  async #latestPosition(conversationId: string): Promise<LedgerPosition> {
    return position((await this.#port.getConversation(conversationId)).latest_cursor, conversationId)
  }
}

type Claim = Awaited<ReturnType<RuntimeServiceClient['automationClaimDue']>>['claims'][number]
type Goal = NonNullable<Claim['goal']>

/** Numbers of the protocol, whose code isn't to be loaded at the start. */
const OWN_CONVERSATION = 1
const NEW_CONVERSATION = 2
/**
 * There is no fallback mode: a policy outside this map, such as 0, refuses the claim.
 */
const PERMISSION_MODES: ReadonlyMap<AutomationApprovalPolicy, string> = new Map([
  [1, 'supervised'],
  [2, 'deny'],
  [3, 'trusted'],
])

function submission(occurrenceId: string, { objective, execution }: Goal, expected_cursor: LedgerPosition): object {
  // Decoding is strict, so broken UTF-8 throws and isn't replaced by substitute characters. A
  // missing objective decodes to empty text and is refused like one made of blanks.
  const content = new TextDecoder('utf-8', { fatal: true }).decode(objective).trim() || refuse('EMPTY_GOAL_OBJECTIVE')
  const { requestedModelClass, approvalPolicy, workspaceId } = execution ?? refuse('INVALID_EXECUTION')
  return {
    schema_version: PRODUCT_SCHEMA,
    message_id: occurrenceId,
    expected_cursor,
    content: { kind: 'text', text: content },
    attachment_refs: [],
    requested_model_class: requireShortText(requestedModelClass, 255, 'INVALID_MODEL_CLASS'),
    reasoning_summary: false,
    permission_mode: PERMISSION_MODES.get(approvalPolicy) ?? refuse('INVALID_APPROVAL_POLICY'),
    execution_scope: workspaceId ? { kind: 'workspace', workspace_id: workspaceId } : { kind: 'tenant' },
  }
}

function position(cursor: string | undefined, conversation_id: string): LedgerPosition {
  // Both numbers go into the request as strings. A cursor that can't be read for this conversation
  // is refused, so nothing is sent with a made-up position.
  const { homeEpoch, afterConversationSeq } =
    readLedgerCursor(cursor, conversation_id) ?? refuse('INVALID_LEDGER_CURSOR')
  return { conversation_id, home_epoch: String(homeEpoch), after_conversation_seq: String(afterConversationSeq) }
}

/** When the device may offer the occurrence again, or nothing once its attempts are used up. */
function retryTime(retry: Goal['retry'], claimAttempt: number, now: number): bigint | undefined {
  if (!retry) return refuse('INVALID_RETRY_POLICY')
  // The attempt that just failed is counted: with three attempts allowed, failures 1 and 2 get a
  // time and failure 3 gets none.
  if (retry.maxAttempts < 1 || claimAttempt >= retry.maxAttempts) return undefined
  // The first failure has exponent 0. With a base of 1000, a factor of 2 and a cap of 60000,
  // attempt 2 waits 2000 and attempt 7 would reach 64000 and is cut to 60000. A factor below 1
  // counts as 1, so pauses don't shrink.
  const growth = Math.max(1, retry.factor) ** Math.max(0, claimAttempt - 1)
  // Zero times infinity is no number.
  const backoff = Math.min(count(retry.maxBackoffMillis), count(retry.baseBackoffMillis) * growth) || 0
  return BigInt(now + Math.max(MIN_RETRY_MS, backoff))
}

function count(value: bigint): number {
  const number = Number(value)
  // A value too large to be exact counts as 0. As a maximum it therefore leads to the shortest
  // pause, not to an endless one.
  return Number.isSafeInteger(number) ? number : 0
}

/** Never the message, which may hold what the user wrote. */
function reportedError(error: unknown): string {
  // Anything can be thrown, even undefined, so an empty object stands in. A code wins over a name;
  // a plain Error without a code is reported as "Error".
  const { code, name } = (error ?? {}) as { code?: unknown; name?: unknown }
  const word = String(code || name || '')
  return word.replace(/[^A-Za-z0-9_.:-]/g, '_').slice(0, 4096) || 'AUTOMATION_ADMISSION_FAILED'
}

function uuid(value: string | undefined, code: string): string {
  // Lower case first, because ids become part of idempotency keys, where another spelling of the
  // same id would make another key.
  const id = (value ?? '').toLowerCase()
  return isCanonicalUuid(id) ? id : refuse(code)
}

function requireShortText(value: string, maxBytes: number, code: string): string {
  const trimmed = value.trim()
  // The limit counts UTF-8 bytes after trimming: 128 letters "é" make 256 bytes and exceed 255.
  const isUsable = trimmed !== '' && Buffer.byteLength(trimmed) <= maxBytes && !trimmed.includes('\0')
  return isUsable ? trimmed : refuse(code)
}

/**
 * Returning never lets a call stand behind ?? or || while the compiler still narrows the value to
 * its present type.
 */
function refuse(code: string): never {
  throw new AutomationSupervisorError(code)
}
