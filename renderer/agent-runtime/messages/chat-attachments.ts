import { isJsonObject } from '@quillstead/types/json-object'
import { textOrNumber } from '@quillstead/types/untested-values'
import type { ChatMessage, ContentPart, FileAttachment } from './chat-message.ts'

/** A file as the page knows it once it has been uploaded. */
export interface ChatFile {
  id?: string
  file_id?: string
  name: string
  url?: string
  size?: number
  type?: string
  [field: string]: unknown
}

/** Brings the files of messages, which each source writes in its own way, into one form and back. */
export const ChatAttachmentConverter = {
  extractImagesFromMultimodal: imagesOf,
  toBackendFormat: messageAttachments,

  toUploadedFileFormat(attachments: readonly Readonly<Record<string, unknown>>[]): ChatFile[] {
    return attachments
      .filter(({ file_url, url }) => file_url || url)
      .map((attachment) => {
        const { id, file_id, file_name, name, file_url, url, file_size, size, mime_type, type } = attachment
        return {
          id: textOrNumber(id) || `file_${Date.now()}_${Math.random().toString(36).slice(2, 11)}`,
          ...(file_id !== undefined && { file_id: textOrNumber(file_id) }),
          name: textOrNumber(file_name) || textOrNumber(name) || 'file',
          url: textOrNumber(file_url) || textOrNumber(url),
          size: Number(file_size || size) || 0,
          type: textOrNumber(mime_type) || textOrNumber(type) || UNKNOWN_TYPE,
        }
      })
  },

  normalizeBackendAttachment,
  merge,

  extractFromMessage(message: ChatMessage & { file_attachments?: unknown }): FileAttachment[] {
    return merge(message.file_attachments, message.extra_data?.file_attachments, message.files)
  },

  /** For messages as the cloud service sends them. */
  extractFromBackendMessage(attachments: unknown, extra?: Readonly<Record<string, unknown>> | null): FileAttachment[] {
    return merge(attachments, extra?.file_attachments, imagesOf(extra?.multimodal_content))
  },

  prepareForMessage(content: unknown, files: unknown): FileAttachment[] {
    return [...imagesOf(content), ...messageAttachments(files)]
  },

  isValid({ file_url, url }: Readonly<Record<string, unknown>>): boolean {
    return textOrNumber(file_url || url).trim() !== ''
  },
}

const UNKNOWN_TYPE = 'application/octet-stream'

/** The pictures among the parts of a message; a text has none. */
export function imagesOf(content: unknown): FileAttachment[] {
  if (!Array.isArray(content)) return []
  return (content as ContentPart[])
    .filter(({ type, image_url }) => type === 'image_url' && image_url?.url)
    .map(({ image_url }) => ({ file_name: 'image', file_url: image_url!.url!, mime_type: 'image/jpeg' }))
}

/** As the cloud service takes them. */
export function messageAttachments(files: unknown): FileAttachment[] {
  if (!Array.isArray(files)) return []
  return (files as ChatFile[]).map(({ name, url = '', size, type, file_id }) => {
    return { file_name: name, file_url: url, file_size: size, mime_type: type, file_id }
  })
}

function normalizeBackendAttachment(value: unknown): FileAttachment | undefined {
  if (!isJsonObject(value)) return undefined
  const { file_id, ...attachment } = value
  const { id, file_name, name, original_filename, file_size, size, mime_type, type, file_type } = attachment
  const file_url = textOrNumber(attachment.file_url).trim() || textOrNumber(attachment.url).trim()
  if (!file_url) return undefined
  const knownId = textOrNumber(file_id) || textOrNumber(id)
  return {
    ...attachment,
    ...(knownId && { file_id: knownId }),
    file_name: textOrNumber(file_name) || textOrNumber(name) || textOrNumber(original_filename) || 'file',
    file_url,
    file_size: Number(file_size || size) || 0,
    mime_type: textOrNumber(mime_type) || textOrNumber(type) || UNKNOWN_TYPE,
    file_type: textOrNumber(file_type),
  }
}

/** Each file once: the first that names an address counts. */
function merge(...lists: readonly unknown[]): FileAttachment[] {
  const known = new Map<string, FileAttachment>()
  for (const value of lists.filter(Array.isArray).flat()) {
    const attachment = normalizeBackendAttachment(value)
    if (attachment && !known.has(attachment.file_url)) known.set(attachment.file_url, attachment)
  }
  return [...known.values()]
}
