/*
 * Turns messages of the cloud service into the form that chat views hold. transform first settles
 * the content and the visible steps through parseContent, then derives tool calls and tool results
 * from those same steps, so hidden steps appear in none of them. Files are gathered from both the
 * message and its extra data. For a user message the project folder may also be read from the
 * text, which itself stays unchanged. transformBatch does this for a list and sorts the outcome.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { parseJson } from '@quillstead/types/untested-values'
import { ChatAttachmentConverter } from './chat-attachments.ts'
import {
  type ChatMessage,
  ChatMessageStatus,
  ChatMessageType,
  type ChatToolCall,
  type ChatToolResult,
  type InteractionFlowItem,
} from './chat-message.ts'
import { parseMessageContext } from './message-context.ts'

/** A message as the cloud service sends it. */
export interface BackendChatMessage {
  id: string
  role: string
  content?: string
  interaction_flow?: InteractionFlowItem[] | null
  extra_data?: Readonly<Record<string, unknown>> | null
  file_attachments?: readonly unknown[] | null
  conversation_id?: string
  agent_id?: string
  sequence_number?: number
  /**
   * Text is parsed as a date; a number is taken as milliseconds.
   */
  created_at?: string | number
  updated_at?: string | number
}

/** Makes messages of the page out of those of the cloud service. */
export const MessageTransformer = {
  transform,

  /** In their order; those without a number first. */
  transformBatch(messages: readonly BackendChatMessage[]): ChatMessage[] {
    // transform puts the number into extra_data, which is why it is read from there. A missing one
    // counts as 0.
    const order = ({ extra_data }: ChatMessage) => extra_data?.sequence_number ?? 0
    // Equal numbers give a difference of 0, which lets the times decide. The given list isn't
    // reordered.
    return messages.map(transform).toSorted((a, b) => order(a) - order(b) || a.timestamp - b.timestamp)
  },

  mapRoleToType,
  parseTimestamp,
  parseContent,
  filterVisibleInteractionFlow,
  isInternalToolFlowItem,
  isInternalToolCallRecord,
  extractToolCalls,
  extractToolResults,
}

function transform(message: BackendChatMessage): ChatMessage {
  const { id, conversation_id, agent_id, sequence_number, extra_data } = message
  const type = mapRoleToType(message.role)
  const { content, flow } = parseContent(message)
  const files = ChatAttachmentConverter.extractFromBackendMessage(message.file_attachments, extra_data)
  // A folder that the extra data already names makes parsing the text needless, and only users'
  // messages carry such blocks for the agent.
  const isAboutFolder = type === ChatMessageType.USER && !extra_data?.local_project_dir
  const folder = isAboutFolder ? parseMessageContext(content, extra_data ?? {}).localProjectDir : undefined
  return {
    id,
    type,
    content,
    timestamp: parseTimestamp(message.created_at),
    status: ChatMessageStatus.SENT,
    agent_id,
    interaction_flow: flow,
    extra_data: {
      ...extra_data,
      message_id: id,
      conversation_id,
      agent_id,
      sequence_number,
      file_attachments: files,
      ...(folder && { local_project_dir: folder }),
    },
    tool_calls: extractToolCalls(flow, extra_data),
    tool_results: extractToolResults(flow),
    files,
    updatedAt: parseTimestamp(message.updated_at),
  }
}

/**
 * Any role not named here, such as "tool", is shown as the user's.
 */
function mapRoleToType(role: string): ChatMessageType {
  if (role === 'assistant' || role === 'ai') return ChatMessageType.AI
  return role === 'system' ? ChatMessageType.SYSTEM : ChatMessageType.USER
}

/** In milliseconds; now, for a time that can't be read. */
function parseTimestamp(time: string | number | null | undefined): number {
  const parsed = typeof time === 'string' ? Date.parse(time) : time
  // Tested against undefined and null instead of for truth, so that a time of 0 stays 0.
  return parsed === undefined || parsed === null || Number.isNaN(parsed) ? Date.now() : parsed
}

/** Some answers are stored as one text that holds all of their steps. */
function parseContent({ content = '', interaction_flow }: Pick<BackendChatMessage, 'content' | 'interaction_flow'>): {
  content: string
  flow: InteractionFlowItem[] | undefined
} {
  // Parsing is tried only on text that starts with a brace, which spares ordinary prose the
  // attempt.
  const stored = content.startsWith('{') ? parseJson(content) : undefined
  const isAnswer = isJsonObject(stored) && stored.type === 'agent_response' && Array.isArray(stored.interaction_flow)
  // Ordinary content keeps the steps sent beside it. For a stored answer, the steps inside the
  // text replace those.
  if (!isAnswer) return { content, flow: filterVisibleInteractionFlow(interaction_flow) }
  const flow = filterVisibleInteractionFlow(stored.interaction_flow)
  // The visible text steps become the content, one per line: steps "a", a hidden tool call and "b"
  // give "a\nb".
  const texts = (flow ?? []).filter(({ type }) => type === 'text')
  return { content: texts.map((item) => item.content ?? '').join('\n'), flow }
}

/** Nothing when no step is left that people see. */
function filterVisibleInteractionFlow(flow: unknown): InteractionFlowItem[] | undefined {
  if (!Array.isArray(flow)) return undefined
  const visible = (flow as InteractionFlowItem[]).filter((item) => !isInternalToolFlowItem(item))
  // Undefined in place of an empty list matters to extractToolCalls, which takes it as the sign to
  // look for older records in the extra data.
  return visible.length ? visible : undefined
}

/** Steps by which the agent only looks up how to do its work. */
const INTERNAL_TOOL = 'skill_loader'

/**
 * Only tool calls can be internal; a text step stays visible even if it is marked so.
 */
function isInternalToolFlowItem({ type, is_internal, name }: InteractionFlowItem): boolean {
  return type === 'tool_call' && (is_internal === true || name === INTERNAL_TOOL)
}

/** An older form of tool calls, with the name and the arguments in a record of their own. */
interface ToolCallRecord extends JsonObject {
  readonly id?: string
  readonly name?: string
  readonly arguments?: unknown
  readonly function?: { name?: string; arguments?: unknown }
  readonly is_internal?: boolean
}

function isInternalToolCallRecord(record: ToolCallRecord): boolean {
  // The name in the nested function record goes before the outer one, in the same order as
  // extractToolCalls uses for the shown name.
  return record.is_internal === true || (record.function?.name || record.name) === INTERNAL_TOOL
}

function extractToolCalls(
  flow: readonly InteractionFlowItem[] | undefined,
  extra?: Readonly<Record<string, unknown>> | null,
): ChatToolCall[] {
  // Steps are the preferred source. If they are given, the older records aren't read, even when no
  // step is a tool call.
  if (flow) {
    return toolItemsOf(flow).map((item) => ({
      tool_call_id: item.id ?? '',
      function_name: item.name,
      actual_tool_name: item.actual_tool_name,
      arguments: item.arguments ?? {},
      status: item.status ?? 'completed',
      tool_type: item.result?.tool_type as string | undefined,
      start_time: item.started_at,
      end_time: item.completed_at,
      error: item.error,
    }))
  }
  if (!Array.isArray(extra?.tool_calls)) return []
  const records = extra.tool_calls as ToolCallRecord[]
  // These records carry no status here, so each is shown as completed.
  return records
    .filter((record) => !isInternalToolCallRecord(record))
    .map((record) => ({
      tool_call_id: record.id ?? '',
      function_name: record.function?.name || record.name,
      arguments: argumentsOf(record),
      status: 'completed',
    }))
}

function argumentsOf(record: ToolCallRecord): Record<string, unknown> {
  // Nested arguments may be JSON text, which is parsed, or a ready object. Without them the outer
  // arguments are used, and without either an empty record.
  const given = record.function?.arguments
  const value: unknown = typeof given === 'string' ? JSON.parse(given) : (given ?? record.arguments)
  return (value ?? {}) as Record<string, unknown>
}

function extractToolResults(flow: readonly InteractionFlowItem[] | undefined): Record<string, ChatToolResult> {
  // Results are keyed by the call's id, so calls without one are left out. If two share an id, the
  // later one stays.
  const calls = toolItemsOf(flow ?? []).filter(({ id }) => id)
  return Object.fromEntries(calls.map((item) => [item.id, toolResultOf(item)]))
}

function toolResultOf(item: InteractionFlowItem): ChatToolResult {
  const { result, error, status, actual_tool_name, name } = item
  // For an ordinary tool the result is passed on whole. The work of another agent is instead
  // lifted out of the result, so its fields lie at the top level, with needs_lazy_load set as soon
  // as outputs are said to exist.
  if (result?.tool_type !== 'task_agent') {
    return { result, error, status, arguments: item.arguments, actual_tool_name, function_name: name }
  }
  const { tool_call_id, function_name, task_agent_id, task_agent_name, has_task_agent_outputs } = result
  return {
    tool_call_id,
    function_name: function_name as string | undefined,
    status: result.status as string | undefined,
    task_agent_id,
    task_agent_name,
    tool_type: 'task_agent',
    content_stream: result.content_stream ?? [],
    has_task_agent_outputs,
    needs_lazy_load: result.needs_lazy_load === true || has_task_agent_outputs === true,
    error,
  }
}

function toolItemsOf(flow: readonly InteractionFlowItem[]): InteractionFlowItem[] {
  // Hidden steps are filtered here as well, because the extract functions are also exported and
  // may be handed steps that weren't filtered before.
  return flow.filter((item) => item.type === 'tool_call' && !isInternalToolFlowItem(item))
}
