import { valueOf, type WordOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/local_runtime'
import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'

/** What the agent does for the user at set times, as the device keeps it. Large numbers are texts of digits. */
export interface AutomationGoalDefinition {
  /** Missing in one that isn't kept yet. */
  targetAgentId?: string
  name: string
  description: string
  /** What the agent is told at each run. */
  objective: string
  constraints: readonly string[]
  successMetrics: readonly string[]
  priority: Word<'priority'>
  schedule: AutomationSchedule
  execution: AutomationExecution
  /** What happens when a run is due while the one before still works. */
  concurrencyPolicy: Word<'concurrencyPolicy'>
  latenessPolicy: Word<'latenessPolicy'>
  latenessWindowMillis: string
  retry: AutomationRetry
  timezone: string
  deleteAfterRun: boolean
}

export type AutomationSchedule =
  | { kind: 'once'; atMs: number }
  | { kind: 'interval'; everyMillis: string; anchorMs: number }
  | { kind: 'cron'; expression: string }

export interface AutomationExecution {
  requestedModelClass: string
  /** Whose files the runs may use. */
  workspaceId?: string
  /** Shown with the task. */
  workdir?: string
  conversationId?: string
  sessionTarget: Word<'sessionTarget'>
  approvalPolicy: Word<'approvalPolicy'>
}

export interface AutomationRetry {
  maxAttempts: number
  baseBackoffMillis: string
  factor: number
  maxBackoffMillis: string
}

/** One time at which an automation is or was due. */
export interface AutomationOccurrence {
  occurrenceId: string
  goalId: string
  status: Word<'occurrenceStatus'>
  scheduledAtMs: number
  claimAttempt: number
  conversationId?: string
  runId?: string
  /** A code. */
  error?: string
  createdAtMs: number
  updatedAtMs: number
}

export interface AutomationGoal {
  goalId: string
  /** Whoever replaces the definition has to name it. */
  revision: string
  ownerPrincipalId: string
  status: Word<'goalStatus'>
  definition: AutomationGoalDefinition & { targetAgentId: string }
  lastRunAtMs?: number
  /** There is one exactly while the goal is active. */
  nextRunAtMs?: number
  createdAtMs: number
  updatedAtMs: number
  latestOccurrence?: AutomationOccurrence
  /** Where a run is under way. */
  runningConversationId?: string
}

/** An automation as its page shows it. */
export interface AutomationJob extends Omit<AutomationJobInput, 'wakeMode'> {
  id: string
  revision: string
  definition: AutomationGoalDefinition
  latestOccurrence?: AutomationOccurrence
  /** In which the run that is under way works, else the last one has. */
  conversationId?: string
  description: string
  createdAtMs: number
  updatedAtMs: number
  wakeMode: 'next-heartbeat'
  state: {
    nextRunAtMs?: number
    lastRunAtMs?: number
    lastRunStatus?: AutomationRunStatus
    lastStatus?: AutomationRunStatus
  }
  resultBinding: { mode: 'current-session'; sessionId: string } | { mode: 'new-session' }
  capabilitySource: 'agent-runtime'
  owner: {
    workspaceId?: string
    workdir?: string
    sourceSessionId?: string
    createdBy: 'conversation' | 'manual'
  }
}

export type AutomationRunStatus = 'ok' | 'error' | 'skipped'

/** What the user has entered. A key without a value empties what was there. */
export interface AutomationJobInput {
  name: string
  description?: string
  enabled: boolean
  deleteAfterRun: boolean
  approvalPolicy: 'default' | 'deny' | 'approve'
  workspaceId?: string
  workdir?: string
  sessionId?: string
  sessionKey?: string
  sessionTarget: 'main' | 'isolated'
  wakeMode: 'next-heartbeat' | 'now'
  schedule: AutomationJobSchedule
  payload: AutomationJobPayload
}

export type AutomationJobPayload =
  | { kind: 'agentTask'; prompt: string; model?: string }
  | { kind: 'sessionMessage'; text: string }

export function instructionOf(payload: AutomationJobPayload): string {
  return payload.kind === 'sessionMessage' ? payload.text : payload.prompt
}

/** The device says something that no automation can be, or the page was about to. */
export class AutomationProtocolError extends Error {
  override readonly name = 'AutomationProtocolError'

  constructor(field: string) {
    super(`The automation’s ${field} is invalid`)
  }
}

const ENUMERATIONS = {
  sessionTarget: device.AutomationSessionTarget,
  approvalPolicy: device.AutomationApprovalPolicy,
  priority: device.AutomationPriority,
  concurrencyPolicy: device.AutomationConcurrencyPolicy,
  latenessPolicy: device.AutomationLatenessPolicy,
  goalStatus: device.AutomationGoalStatus,
  occurrenceStatus: device.AutomationOccurrenceStatus,
} as const

type Enumerations = typeof ENUMERATIONS
export type Word<Name extends keyof Enumerations> = WordOf<Enumerations[Name]>

export function wordIn<Name extends keyof Enumerations>(name: Name, value: unknown): Word<Name> {
  const word = wordOf<Enumerations[Name]>(ENUMERATIONS[name], value)
  if (word === undefined) throw new AutomationProtocolError(name)
  return word
}

export function numberOf<Name extends keyof Enumerations>(name: Name, word: Word<Name>): number {
  const value = valueOf<Enumerations[Name]>(ENUMERATIONS[name], word)
  if (value === undefined) throw new AutomationProtocolError(name)
  return Number(value)
}
