/*
 * Turns raw ledger values into what screens use: model calls are reduced to known text fields,
 * tool references go through two tables, and the messages of an answer are folded into the first.
 * The merge changes its target in place, so it can be repeated for message after message. It
 * appends text and lists, so the messages must come in reading order, and each just once.
 */
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import type { LedgerMessage, ModelInvocationRef } from './ledger-message.ts'
import { membersOrUndefined, someTextOf } from './wire-readers.ts'

/** The model calls that a message has noted, in a list of their own. */
export function readModelInvocationRefs(value: unknown): ModelInvocationRef[] {
  return listOrEmpty(value).flatMap((element) => {
    const call = membersOrUndefined(element)
    const invocation_id = someTextOf(call?.invocation_id)
    // An empty list makes `flatMap` drop the element, so a call without an id leaves no gap.
    if (!call || !invocation_id) return []
    const known: ModelInvocationRef = { invocation_id }
    for (const field of MODEL_CALL_FIELDS) {
      const text = someTextOf(call[field])
      if (text) known[field] = text
    }
    return [known]
  })
}

/**
 * A new field of `ModelInvocationRef` isn't read until it is listed here. `satisfies` rejects
 * names that the type lacks.
 */
export const MODEL_CALL_FIELDS = [
  'model_route_ref',
  'requested_model_key',
  'response_model_key',
  'credential_grant_ref',
] as const satisfies readonly (keyof ModelInvocationRef)[]

/** The name under which screens know a tool. Tools that they don't know keep their own. */
export function legacyToolFunctionName(toolRef: string): string {
  // The exact reference goes first. Only then is the version cut off, so
  // `device.workspace.file.read@12` is found as `device.workspace.file.read`.
  return TOOL_NAMES.get(toolRef) ?? DEVICE_TOOL_NAMES.get(toolRef.replace(/@[1-9]\d*$/, '')) ?? toolRef
}

const TOOL_NAMES = new Map([
  ['artifact.image.create@1', 'image_generation_tool'],
  ['artifact.presentation.create@1', 'ppt_generation_tool'],
  ['presentation.template.list@1', 'presentation_template_list'],
  ['presentation.template.inspect@1', 'presentation_template_inspect'],
  ['artifact.video.create@1', 'video_generation_tool'],
  ['commerce.product.comments@1', 'product_comment_tool'],
  ['commerce.product.detail@1', 'product_detail_tool'],
  ['commerce.product.search@1', 'product_search_tool'],
  ['web.fetch@1', 'rovo_read_webpage_tool'],
  ['web.search@1', 'serper_search_tool'],
  ['workspace.file.read@1', 'file_reader_tool'],
])

/** Of any version. */
const DEVICE_TOOL_NAMES = new Map([
  ['device.workspace.file.diff', 'diff_files'],
  ['device.workspace.file.edit', 'edit_file'],
  ['device.workspace.file.find', 'find_files'],
  ['device.workspace.file.list', 'list_directory'],
  ['device.workspace.file.patch', 'apply_file_patch'],
  ['device.workspace.file.read', 'read_file'],
  ['device.workspace.file.search', 'search_files'],
  ['device.workspace.file.write', 'write_file'],
])

/** An answer may consist of several messages, but is shown as one: the first takes in what the next one holds. */
export function mergeRunAssistantMessage(target: LedgerMessage, next: LedgerMessage): void {
  // Must come before the timestamp is lowered. With times 20 and 10 and no `updatedAt`, this gives
  // 20, but afterwards it would give 10.
  const updatedAt = Math.max(target.updatedAt ?? target.timestamp, next.updatedAt ?? next.timestamp)
  target.content = textOrEmpty(target.content) + textOrEmpty(next.content)
  // The sum is formed before `||` applies, so two empty reasonings give `undefined` and not an
  // empty text.
  target.reasoning = textOrEmpty(target.reasoning) + textOrEmpty(next.reasoning) || undefined
  target.streamItems = joined(target.streamItems, next.streamItems)
  target.tool_calls = joined(target.tool_calls, next.tool_calls)
  target.artifacts = joined(target.artifacts, next.artifacts)
  // For a key that both have, the later result wins.
  if (next.tool_results) target.tool_results = { ...target.tool_results, ...next.tool_results }
  const files = target.files ?? []
  // Files are compared with those the target had before. Repeats within the next message's own
  // list remain.
  target.files = joined(
    target.files,
    next.files?.filter((file) => files.every(({ id }) => id !== file.id)),
  )
  target.timestamp = Math.min(target.timestamp, next.timestamp)
  target.updatedAt = updatedAt
  // Any other status of the next message leaves the target's status and streaming as they were.
  if (next.status === ChatMessageStatus.COMPLETED) {
    target.status = ChatMessageStatus.COMPLETED
    target.streaming = false
  }

  const { message_id, message_aliases = [], partial_reason } = target.extra_data ?? {}
  const names = [...message_aliases, next.id, next.extra_data?.message_id, ...(next.extra_data?.message_aliases ?? [])]
  // The target's own names are no aliases of itself. The set below then drops repeats and keeps
  // the first of each.
  const others = names.map(textOrEmpty).filter((name) => name && name !== target.id && name !== message_id)
  target.extra_data = {
    ...target.extra_data,
    message_aliases: [...new Set(others)],
    partial_reason: next.extra_data?.partial_reason ?? partial_reason,
  }
}

/**
 * With only one list present, that very array is handed on, not a copy. With none, the field stays
 * `undefined`.
 */
function joined<Element>(first: Element[] | undefined, second: Element[] | undefined): Element[] | undefined {
  return first && second ? [...first, ...second] : (first ?? second)
}
