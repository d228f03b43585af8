/*
 * Decodes the JSON text of an approval request into what the user is asked to allow. Requests to
 * remember something are tried first, by their own decoders, and what those don't claim is read as
 * an ordinary request. There the members are untested input: a malformed optional part is left
 * out, while bad JSON or a missing title throws. The small readers at the end each check one
 * nested part and give null or an empty text if it doesn't hold.
 */
import {
  type ApprovalDescriptorDocument,
  type AskedActionDocument,
  type AskedTaskDocument,
  type AutomationJobSchedule,
  LASTING_LEAVE_SUBJECTS,
  type LastingLeaveDocument,
  LEAVE_QUESTIONS,
} from '@quillstead/types/interaction-documents'
import { isJsonObject, membersOrNone, type Untested } from '@quillstead/types/json-object'
import { textOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import type { AskedLeave } from '../domain/snapshot.ts'
import { decodeMemoryPublicationApproval, decodeUserMemoryApproval, type MemoryApproval } from './memory-approvals.ts'

/** What the user is asked to allow. */
export interface ApprovalDescriptor {
  title: string
  description: string
  /** Whether a "yes" may count for the whole conversation. */
  sessionReusable: boolean
  tool?: string
  effect?: string
  /**
   * Present just for the tools in COMMANDS, and if the model's description fits into a line.
   */
  purpose?: string
  /**
   * The detail is code if it comes from the arguments, and text if it is merely the tool's name.
   */
  operation?: { tool?: string; detail: string; detailMode: 'code' | 'text'; label?: string }
  memoryScope?: MemoryApproval['memoryScope']
  leave?: AskedLeave
}

export function decodeApprovalDescriptor(text: string): ApprovalDescriptor {
  const descriptor = parseDescriptor(text)
  if (!isJsonObject(descriptor) || !textOrEmpty(descriptor.title)) {
    throw new Error('Agent Runtime Approval descriptor violates the product contract')
  }
  // The memory decoders come before the ordinary reading. One that throws ends the decoding, so a
  // damaged request to remember isn't shown as an ordinary one.
  const publication = decodeMemoryPublicationApproval(descriptor)
  // Set after the spread, so that a "yes" to a memory request never counts for the whole
  // conversation.
  if (publication) return { ...publication, sessionReusable: false }
  const memory = decodeUserMemoryApproval(descriptor)
  if (memory) return { ...memory, sessionReusable: false, tool: 'user_memory_remember' }
  return ordinaryApproval(descriptor)
}

function parseDescriptor(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    // Keeps the parser's own error as the cause.
    throw new Error('Agent Runtime Approval descriptor is not valid JSON', { cause: error })
  }
}

function ordinaryApproval(descriptor: Untested<ApprovalDescriptorDocument>): ApprovalDescriptor {
  const { title, description, effect, session_reusable } = descriptor
  const tool = textOrEmpty(descriptor.tool)
  const given = membersOrNone(descriptor.arguments)
  const purpose = COMMANDS.has(tool) && purposeOf(textOrEmpty(given.description))
  // The command if there is one, else the arguments as indented JSON, else false if there are
  // none. For the tool 'look' without arguments the detail below is therefore 'look', shown as
  // text.
  const code = trimmedText(given.command) || (Object.keys(given).length > 0 && JSON.stringify(given, null, 2))
  const detail = code || tool
  const leave = leaveAskedBy(descriptor)
  // Spreading false or an empty text adds nothing, so members without a value are absent rather
  // than undefined.
  return {
    title: textOrEmpty(title),
    description: textOrEmpty(description),
    sessionReusable: session_reusable === true,
    ...(tool && { tool }),
    ...(typeof effect === 'string' && { effect }),
    ...(purpose && { purpose }),
    ...(detail && { operation: { ...(tool && { tool }), detail, detailMode: code ? 'code' : 'text' } }),
    ...(leave && { leave }),
  }
}

function leaveAskedBy(descriptor: Untested<ApprovalDescriptorDocument>): AskedLeave | null {
  // Taken from the list of known questions; an unknown one counts as none.
  const question = LEAVE_QUESTIONS.find((each) => each === descriptor.question)
  const address = textOrEmpty(descriptor.address)
  const paidTo = textOrEmpty(descriptor.paid_to)
  const lasting = lastingOf(descriptor.lasting)
  const task = taskOf(descriptor.task)
  const action = actionOf(descriptor.action)
  // A question, an address or a lasting leave is needed. A payee, task or action alone doesn't
  // make a leave.
  if (!question && !address && !lasting) return null
  return {
    ...(question && { question }),
    ...(address && { address }),
    ...(paidTo && { paidTo }),
    ...(task && { task }),
    ...(action && { action }),
    ...(lasting && { lasting }),
  }
}

function actionOf(value: unknown): AskedActionDocument | null {
  const { does, ...parts } = membersOrNone(value)
  if (typeof does !== 'string') return null
  const names = ['control', 'text', 'keys', 'program', 'window'] as const
  // Keeps the five known parts where they are strings: { does: 'type', text: 'a', keys: 3 } gives
  // does and text, without keys.
  const told = names.flatMap((name) => (typeof parts[name] === 'string' ? [[name, parts[name]]] : []))
  return { does, ...(Object.fromEntries(told) as Partial<AskedActionDocument>) }
}

/** Without all of it the device's own description says what it is about. */
function taskOf(value: unknown): AskedTaskDocument | null {
  const { name, instruction, schedule } = membersOrNone(value)
  const known = scheduleOf(schedule)
  // All three parts or nothing: one bad schedule drops the name and the instruction as well.
  return typeof name === 'string' && typeof instruction === 'string' && known
    ? { name, instruction, schedule: known }
    : null
}

/**
 * A time must be a date that parses and an interval must be above zero, so everyMs: 0 gives null.
 * A cron expression is merely required to be a string.
 */
function scheduleOf(value: unknown): AutomationJobSchedule | null {
  const { kind, at, everyMs, expr, tz } = membersOrNone(value)
  if (kind === 'at' && typeof at === 'string' && !Number.isNaN(Date.parse(at))) return { kind, at }
  if (kind === 'every' && typeof everyMs === 'number' && everyMs > 0) return { kind, everyMs }
  if (kind === 'cron' && typeof expr === 'string') return { kind, expr, ...(typeof tz === 'string' && { tz }) }
  return null
}

/** Whoever can't tell what a "yes" counts for offers it in general words. */
function lastingOf(value: unknown): LastingLeaveDocument | null {
  const { for: subject, names, in_automation } = membersOrNone(value)
  const known = LASTING_LEAVE_SUBJECTS.find((each) => each === subject)
  // One name that isn't a string rejects the whole leave. An empty list of names passes.
  if (!known || !Array.isArray(names) || !names.every((name) => typeof name === 'string')) return null
  return { for: known, names, ...(in_automation === true && { in_automation }) }
}

/** Their arguments say what they are for. */
const COMMANDS: ReadonlySet<string> = new Set(['run_terminal_command', 'open_terminal'])

/** What the model says that a command is for, if it fits into a line. */
function purposeOf(description: string): string {
  // Line breaks are looked for before trimming, so 'List files\n' gives an empty text too.
  // Array.from counts code points, and the spaces around the text count towards the 240.
  return /[\r\n]/.test(description) || Array.from(description).length > 240 ? '' : description.trim()
}
