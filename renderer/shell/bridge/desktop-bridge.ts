import {
  type CommandErrorResult,
  type DesktopBridge,
  type DesktopBridgeEvent,
  type DesktopIpcFailure,
  isDesktopIpcFailure,
} from '@quillstead/types/desktop-bridge'
import type { AnswerOf, DesktopCommand, PayloadOf, ReplyTo } from '@quillstead/types/desktop-commands'
import { isCount } from '@quillstead/types/untested-values'
import { WINDOW_HOST_NAME } from '@quillstead/types/window-host'

declare global {
  interface Window {
    readonly __QUILLSTEAD_DESKTOP__?: DesktopBridge
  }
}

/** The same page also runs in a plain browser, without a shell. */
export function isDesktopClient(): boolean {
  if (typeof window === 'undefined') return false
  return window.__QUILLSTEAD_DESKTOP__ !== undefined || HOST_TOKEN.test(navigator.userAgent)
}

/** The page's only road to the shell. */
export function requireDesktopBridge(): DesktopBridge {
  if (!isDesktopClient()) throw new Error('当前环境不支持桌面端能力')
  const bridge = window.__QUILLSTEAD_DESKTOP__
  if (!bridge) throw new Error('桌面端预加载桥未注入，无法调用本地能力')
  return bridge
}

/**
 * Answers what the shell declares for the command. An expected defect is such an answer too, a `CommandErrorResult`;
 * any other failure rejects with a `DesktopIpcCommandError`.
 */
export async function invokeDesktopCommand<Name extends DesktopCommand>(
  command: Name,
  ...[payload]: PayloadOf<Name>
): Promise<ReplyTo<Name>> {
  const bridge = requireDesktopBridge()
  // Of a rejection only the message would arrive.
  const invoke = bridge.invokeResult ?? bridge.invoke
  const answer = await invoke(command, cloneBridgeArgument(payload))
  if (isDesktopIpcFailure(answer)) throw new DesktopIpcCommandError(answer.error)
  return answer as ReplyTo<Name>
}

/** Answers how to stop listening. */
export async function listenDesktopEvent(
  event: string,
  handler: (event: DesktopBridgeEvent) => void,
): Promise<() => void> {
  return requireDesktopBridge().on(event, handler)
}

export class DesktopIpcCommandError extends Error {
  override readonly name = 'DesktopIpcCommandError'
  readonly code: string
  readonly runtimeCode: string | null
  readonly runtimeCategory: string | null
  readonly retryable: boolean
  readonly retryAfterMs: number | null
  readonly correlationId: string | null
  readonly resourceRef: unknown
  readonly details: unknown
  readonly startupFailure: unknown

  constructor(failure: Partial<Record<keyof DesktopIpcFailure['error'], unknown>>) {
    super(textOrNull(failure.message) ?? 'Desktop command failed')
    this.code = textOrNull(failure.code) ?? 'DESKTOP_COMMAND_FAILED'
    this.runtimeCode = textOrNull(failure.runtimeCode)
    this.runtimeCategory = textOrNull(failure.runtimeCategory)
    this.retryable = failure.retryable === true
    this.retryAfterMs = isCount(failure.retryAfterMs) ? failure.retryAfterMs : null
    this.correlationId = textOrNull(failure.correlationId)
    this.resourceRef = failure.resourceRef ?? null
    this.details = failure.details ?? null
    this.startupFailure = failure.startupFailure ?? null
  }
}

export function isCommandErrorResult(answer: unknown): answer is CommandErrorResult {
  return typeof (answer as Partial<CommandErrorResult> | null | undefined)?.error?.code === 'string'
}

/** For callers to whom an expected defect is a failure like any other. */
export async function askDesktop<Name extends DesktopCommand>(
  command: Name,
  ...payload: PayloadOf<Name>
): Promise<AnswerOf<Name>> {
  return requireCommandResult(await invokeDesktopCommand(command, ...payload)) as AnswerOf<Name>
}

export function requireCommandResult<Answer>(answer: Answer | CommandErrorResult): Answer {
  if (isCommandErrorResult(answer)) throw new DesktopIpcCommandError(answer.error)
  return answer
}

/**
 * Copies lists, maps, sets and plain records, so that reactive state arrives as plain data. Everything else passes as
 * it is: dates, bytes, files, class instances.
 */
export function cloneBridgeArgument<Value>(value: Value): Value {
  return copy(value, new Map()) as Value
}

const HOST_TOKEN = new RegExp(`\\b${WINDOW_HOST_NAME}/`, 'i')

function copy(value: unknown, copies: Map<object, unknown>): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (copies.has(value)) return copies.get(value)

  const remember = <Copy>(made: Copy): Copy => {
    copies.set(value, made)
    return made
  }
  if (Array.isArray(value)) {
    const list = remember<unknown[]>([])
    // Holes stay holes.
    list.length = value.length
    value.forEach((element, index) => (list[index] = copy(element, copies)))
    return list
  }
  if (value instanceof Map) {
    const map = remember(new Map<unknown, unknown>())
    for (const [key, element] of value) map.set(copy(key, copies), copy(element, copies))
    return map
  }
  if (value instanceof Set) {
    const set = remember(new Set<unknown>())
    for (const element of value) set.add(copy(element, copies))
    return set
  }
  const prototype: unknown = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) return value

  const record = remember(Object.create(prototype) as object)
  for (const [key, member] of Object.entries(value)) {
    // An assignment to "__proto__" would change the copy's parent.
    Object.defineProperty(record, key, {
      value: copy(member, copies),
      writable: true,
      enumerable: true,
      configurable: true,
    })
  }
  return record
}

function textOrNull(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}
