/*
 * Turns a chat request into the multipart form for the cloud service. `buildFormData` writes the
 * content first, then the ids and options, then the files, using two helpers that are also offered
 * on their own. The `signal` of a request isn't written, so whoever sends the form has to pass it
 * on separately.
 */
import { createConsoleLogger } from '../../shell/diagnostics/console-logger.ts'
import type { ContentPart } from '../messages/chat-message.ts'

/** A message to the agent of the cloud service. */
export interface ChatStreamRequest {
  message: string | readonly ContentPart[]
  conversation_id?: string
  project_id?: string
  workspace_id?: string
  agent_id?: string
  /** The page's name for the message. */
  client_message_id?: string
  model?: string
  skip_user_message?: boolean
  /** Those that the service knows by their `file_id`. */
  files?: readonly { file_id?: string; name?: string }[]
  signal?: AbortSignal
}

const DEFAULT_AGENT = 'quillstead'

/** Writes a message as the form that the service takes. */
export const ChatRequestBuilder = {
  buildFormData(request: ChatStreamRequest): FormData {
    const { conversation_id, project_id, workspace_id, client_message_id, agent_id, model } = request
    const form = new FormData()
    appendContent(form, request.message)
    // These two fields are sent even when unset, as empty text, while the workspace, the message
    // id and the model are left out.
    form.append('conversation_id', conversation_id ?? '')
    form.append('project_id', project_id ?? '')
    if (workspace_id) form.append('workspace_id', workspace_id)
    if (client_message_id) form.append('client_message_id', client_message_id)
    // An empty agent id gets the default, too.
    form.append('agent_id', agent_id || DEFAULT_AGENT)
    if (model) form.append('model', model)
    // Form fields are text, so this is "true" or "false"; an absent flag gives "false".
    form.append('skip_user_message', String(request.skip_user_message === true))
    appendFiles(form, request.files ?? [])
    return form
  },
  appendContent,
  appendFiles,
}

const logger = createConsoleLogger('ChatRequestBuilder')

function appendContent(form: FormData, message: ChatStreamRequest['message']): void {
  // Content in parts is sent as JSON in the same field that otherwise holds plain text.
  form.append('content', typeof message === 'string' ? message : JSON.stringify(message))
}

function appendFiles(form: FormData, files: NonNullable<ChatStreamRequest['files']>): void {
  for (const { file_id, name } of files) if (!file_id) logger.warn('文件缺少file_id，跳过', { name })
  // An empty list in place of a missing id makes `flatMap` drop it: ids "x", none and "y" give
  // `["x","y"]`.
  const ids = files.flatMap(({ file_id }) => file_id || [])
  // Without usable ids the field is left out altogether.
  if (ids.length) form.append('file_ids', JSON.stringify(ids))
}
