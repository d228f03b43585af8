/** The documents in which the agent asks its user, and in which the answer comes. Pages refuse any other form. */
import type { ContentRef } from './product-record.ts'

/** A question that isn't about leave to do something. */
export interface InteractionPromptDocument {
  kind: InteractionPromptKind
  title: string
  description?: string
  placeholder?: string
  /** For selections only, and there at least one. */
  options?: { value: string; label: string; description?: string }[]
  /** Unless false. */
  required?: boolean
  /** Whether the user may also write an answer of their own to a selection. Unless false. */
  allow_other?: boolean
  /** For "multi_select" only. */
  min_selections?: number
  max_selections?: number
}

export type InteractionPromptKind = 'confirm' | 'single_select' | 'multi_select' | 'text_input'

/** The answer to each of them but "confirm", which is approved or denied. */
export type InteractionAnswerDocument =
  | { value: string }
  | { values: string[] }
  /** May be empty. */
  | { text: string }

/** Asks for leave to call a tool. */
export interface ApprovalDescriptorDocument {
  title: string
  /** What the title asks, for whoever has words of their own for it. */
  question?: LeaveQuestion
  description?: string
  /** As the model calls it. */
  tool?: string
  arguments?: object
  /** What it would do. */
  effect?: string
  /** Whether a "yes" may count for the whole conversation. */
  session_reusable?: boolean
  /** What it counts for then. */
  lasting?: LastingLeaveDocument
  /** The address that the agent wants to open, all of which its site gets to read. */
  address?: string
  /** The model that would cost the user money, and who gets it. */
  paid_to?: string
  /** What the agent would do in another program or on a page, in parts that make a sentence in any language. */
  action?: AskedActionDocument
  /** What the agent would do by itself at set times, where the question is about that. */
  task?: AskedTaskDocument
}

/** Names come from elsewhere, and have no marks that end a quotation. */
export interface AskedActionDocument {
  /** Such as "click". */
  does: string
  /** What is pressed or filled in. */
  control?: string
  /** What is typed there. */
  text?: string
  keys?: string
  /** The program, or the site. */
  program?: string
  /** The title of its window. */
  window?: string
}

export interface AskedTaskDocument {
  name: string
  instruction: string
  schedule: AutomationJobSchedule
}

/** When the agent does something by itself. */
export type AutomationJobSchedule =
  | { kind: 'at'; at: string }
  | { kind: 'every'; everyMs: number; anchorMs?: number }
  | { kind: 'cron'; expr: string; tz?: string }

/** What the agent may want leave for. */
export const LEAVE_QUESTIONS = [
  'runCommand',
  'runInFolder',
  'runWithInternet',
  'runWithDesktop',
  'runOnComputer',
  'openTerminal',
  'typeInTerminal',
  'readOutside',
  'readByCommand',
  'changeOutside',
  'openPage',
  'writeToPage',
  'uploadFiles',
  'actInBrowser',
  'actOnComputer',
  'useTool',
  'readBrowser',
  'setUpTask',
  'changeTask',
  'pauseTask',
  'resumeTask',
  'runTask',
  'deleteTask',
  'makePicture',
] as const

export type LeaveQuestion = (typeof LEAVE_QUESTIONS)[number]

export interface LastingLeaveDocument {
  for: LastingLeaveSubject
  /** Of what it counts for: the first words of commands, a folder, a site, or tools. */
  names: readonly string[]
  /** It counts for all runs of the automation that asks, in place of the conversation. */
  in_automation?: boolean
}

/**
 * "commands" are all that begin alike, "command" is the very one. "inside" are all that reach only the folder, and
 * "insideReading" those that read some other places, too. "files" lie beside each other, "folder" is all in it, both but
 * for what is hidden; "file" is the very one. "reading" are the tools that a server calls read-only. "pictures" are all
 * that a model makes, and cost money.
 */
export const LASTING_LEAVE_SUBJECTS = [
  'command',
  'commands',
  'inside',
  'insideReading',
  'input',
  'file',
  'files',
  'folder',
  'site',
  'tool',
  'reading',
  'browser',
  'computer',
  'pictures',
] as const

export type LastingLeaveSubject = (typeof LASTING_LEAVE_SUBJECTS)[number]

/** Asks for leave to remember something for good. What exactly, stands in the document itself. */
export interface MemoryApprovalDocument extends ApprovalDescriptorDocument {
  schema: 'quillstead.tool.approval.prompt.v4'
  session_reusable: false
  capability_detail: {
    media_type: string
    content_text: null
    byte_length: number
    sha256: string
    content_json: UserMemoryDocument | MemoryPublicationDocument
  }
  request: DocumentContentRef
}

/** A fact about the user. */
export interface UserMemoryDocument {
  schema: 'quillstead.user-memory.approval.v1'
  scope: 'account'
  fact_key: string
  content: string
  request: DocumentContentRef
}

/** An experience of the agent that has been evaluated. */
export interface MemoryPublicationDocument {
  schema: 'quillstead.agent-memory.publication-approval.v1'
  proposal_id: string
  evaluation_id: string
  scope: 'agent' | 'account'
  scope_id: string
  claim: {
    kind: 'semantic' | 'procedure' | 'failure' | 'preference'
    claim: string
    conditions: Readonly<Record<string, unknown>>
    outcome: string
    sensitivity: 'private' | 'internal'
  }
  claim_ref: DocumentContentRef
  canonical_statement: DocumentContentRef
  request: DocumentContentRef
}

/** In these documents the length is a number. */
export type DocumentContentRef = Omit<ContentRef, 'byte_length'> & { byte_length: number }
