/** One message as chat views hold it. Whoever shows a stream changes it in place and moves `updatedAt`. */
export interface ChatMessage {
  id: string
  type: ChatMessageType
  content: string | ContentPart[]
  status: ChatMessageStatus
  /** In milliseconds, like `updatedAt`. */
  timestamp: number
  updatedAt?: number
  /** Still arriving. */
  streaming?: boolean
  reasoning?: string
  error?: string | Record<string, unknown>
  agent_id?: string
  /** The visible steps of an answer of the cloud service. */
  interaction_flow?: InteractionFlowItem[]
  tool_calls?: ChatToolCall[]
  /** By the id of the tool call. */
  tool_results?: Record<string, ChatToolResult>
  streamItems?: StreamItem[]
  /** What the answer has produced, as far as its producer tells. */
  artifacts?: Record<string, unknown>[]
  extra_data?: ChatMessageData
  files?: Record<string, unknown>[]
  tokens_used?: number
}

export const ChatMessageType = { USER: 'user', AI: 'ai', SYSTEM: 'system' } as const
export type ChatMessageType = (typeof ChatMessageType)[keyof typeof ChatMessageType]

export const ChatMessageStatus = {
  SENDING: 'sending',
  SENT: 'sent',
  FAILED: 'failed',
  STREAMING: 'streaming',
  COMPLETED: 'completed',
} as const
export type ChatMessageStatus = (typeof ChatMessageStatus)[keyof typeof ChatMessageStatus]

/** What a conversation of the cloud chat is for. */
export const ChatAgentKind = {
  GENERAL: 'general',
  VIDEO_CREATION: 'video-creation',
  IMAGE_GENERATION: 'image-generation',
} as const
export type ChatAgentKind = (typeof ChatAgentKind)[keyof typeof ChatAgentKind]

/** Parts of other types pass as they are. */
export interface ContentPart {
  type: string
  text?: string
  image_url?: { url?: string }
}

/** An open record: each producer of messages adds fields of its own. */
export interface ChatMessageData {
  message_id?: string
  conversation_id?: string
  agent_id?: string
  sequence_number?: number
  file_attachments?: FileAttachment[]
  multimodal_content?: ContentPart[]
  local_project_dir?: string
  tokens_used?: number
  [field: string]: unknown
}

/** A part of an answer, in the order in which parts are shown. Which members it has depends on the type. */
export interface StreamItem {
  type: string
  /** An ISO time. */
  timestamp: string
  order: number
  /** Tells one part from the others of its type, live and after reopening. */
  segmentId?: string
  content?: string
  reasoning?: string
  finished?: boolean
  tool_call?: ChatToolCall
  interaction?: Record<string, unknown>
  noteData?: { status?: string; interrupt_reason?: string }
  compressionData?: Record<string, unknown> & { status?: string }
  canvasDocumentData?: { status?: string }
}

export interface ChatToolCall {
  tool_call_id: string
  function_name?: string
  actual_tool_name?: string
  arguments?: Record<string, unknown>
  status: string
  tool_type?: string
  start_time?: string
  end_time?: string
  error?: string
  [field: string]: unknown
}

export interface ChatToolResult {
  result?: unknown
  error?: unknown
  status?: string
  function_name?: string
  actual_tool_name?: string
  /** "task_agent" when another agent has done the work; `task_agent_outputs` then tells how. */
  tool_type?: string
  task_agent_outputs?: TaskAgentOutput[]
  [field: string]: unknown
}

/** A step of an agent that works for another. */
export interface TaskAgentOutput {
  type: string
  content?: string
  timestamp?: string | number
  agent_id?: string
  agent_name?: string
  tool_call_status?: { tool_call_id?: string; raw_arguments?: unknown; [field: string]: unknown }
}

/** What its source doesn't tell of a file is absent. */
export interface FileAttachment {
  file_id?: string
  file_name: string
  file_url: string
  file_size?: number
  mime_type?: string
  file_type?: string
  [field: string]: unknown
}

export interface InteractionFlowItem {
  type: string
  content?: string
  id?: string
  name?: string
  actual_tool_name?: string
  arguments?: Record<string, unknown>
  status?: string
  result?: Record<string, unknown>
  started_at?: string
  completed_at?: string
  error?: string
  is_internal?: boolean
}
