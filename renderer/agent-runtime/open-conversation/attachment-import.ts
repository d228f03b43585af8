/*
 * Turns the attachments of a message into references to content that the agent can read. An import
 * lists the kept files once, refuses the whole message if one of them can't be had, and then goes
 * through the attachments in order. A file without a reference is read, checked and stored; one
 * that a cloud agent needs is also uploaded if necessary and bound to the conversation. A draft
 * can be put through the same refusal earlier, by ids alone.
 */
import type { ContentPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type { AttachmentRef } from '@quillstead/types/projection'
import type { LocalAttachment } from '@quillstead/types/workspace-files'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { formatLocaleList } from '../../locales/number-format.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'
import { translate } from '../../shell/text/translate.ts'
import type { AttachmentImporter, TurnAttachment } from '../commands/conversation-command.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'

/** The agent runtime takes no larger content at once. */
export const MAX_CONTENT_BYTES = 16 * 1024 * 1024

export interface AttachmentImportPorts {
  /** All attachments that are kept on this computer. */
  listLocalAttachments: () => Promise<readonly LocalAttachment[]>
  content: Pick<ContentPort, 'putContent'>
  /** For an agent that works elsewhere. The one on this device reads every file as it is. */
  cloudFiles?: CloudFilePort
}

/**
 * `uploadFile` yields the id that `bindContent` then ties to the stored content, so content and
 * file must both exist before binding.
 */
export interface CloudFilePort {
  /**
   * Asked with the attachment's own name while looking for cleared files, and with the local
   * file's name during the import.
   */
  isNeeded(fileName: string, mediaType: string): boolean
  uploadFile(file: File): Promise<{ file_id: string }>
  bindContent(
    request: { conversation_id: string; file_id: string; content_ref: ContentRef },
    idempotencyKey: string,
  ): Promise<unknown>
}

/** Gives the agent what the user attached. Repeated with the same key, it stores nothing twice. */
export function localAttachmentImporter(ports: AttachmentImportPorts): AttachmentImporter {
  const { cloudFiles } = ports
  return {
    async import(conversationId, attachments, idempotencyKey, cancellation) {
      requireNotCancelled(cancellation)
      const stored = await ports.listLocalAttachments()
      const byId = new Map(stored.map((each) => [each.id, each]))
      // The id goes first. The search by content finds a file that the message knows under another
      // id, such as that of a file in the cloud.
      const localOf = ({ artifactId, contentRef }: TurnAttachment) =>
        byId.get(artifactId) ?? (contentRef && findByContent(stored, contentRef))
      // The conversation has it, whatever was cleared here since.
      const isThere = ({ name, contentRef }: TurnAttachment) =>
        contentRef !== undefined && !cloudFiles?.isNeeded(name, contentRef.media_type)
      // Stands before the loop so that a message with one cleared file leaves none of its other
      // files stored.
      refuseCleared(
        attachments
          .filter((attachment) => !localOf(attachment) && !isThere(attachment))
          .map(({ artifactId: id, name }) => ({ id, name })),
      )
      const references: AttachmentRef[] = []
      for (const [index, attachment] of attachments.entries()) {
        // Asked again for each file, as storing the one before may have taken long. What was
        // stored by then stays stored.
        requireNotCancelled(cancellation)
        const { name, contentRef } = attachment
        const local = localOf(attachment)
        // `refuseCleared` has let through only attachments with a local file or a reference, so
        // here the reference exists.
        if (!local) {
          references.push({ content_ref: contentRef!, display_name: name })
          continue
        }
        // The position keeps two attachments of one file apart: `a` in second place under 'key'
        // gives 'key:1:a'. A repeated import must keep the order, or its keys no longer match.
        const key = `${idempotencyKey}:${index}:${local.id}`
        const content_ref = await importOne(ports, { conversationId, attachment, local, key, cancellation })
        // An empty name must fall back as well, hence `||` and not `??`.
        references.push({ content_ref, display_name: name || local.fileName })
      }
      return references
    },
  }
}

/** Fails when files of a draft were cleared from this computer, before anything is made of it. */
export async function requireKept(
  attachments: ReadonlyArray<{ id: string; name: string; contentRef?: ContentRef }>,
  listLocalAttachments: AttachmentImportPorts['listLocalAttachments'],
): Promise<void> {
  // What has a reference was stored before and can do without its local file. If nothing else is
  // left, the kept files needn't be listed.
  const unsent = attachments.filter(({ contentRef }) => !contentRef)
  if (unsent.length === 0) return
  const kept = new Set((await listLocalAttachments()).map(({ id }) => id))
  refuseCleared(unsent.filter(({ id }) => !kept.has(id)))
}

/**
 * Returns for an empty list, so callers can pass the result of their filter as it is. The ids go
 * into the error's message, the names into the text for the user.
 */
function refuseCleared(cleared: ReadonlyArray<{ id: string; name: string }>): void {
  if (cleared.length === 0) return
  const names = formatLocaleList(
    cleared.map(({ name }) => name),
    interfaceLocale.value,
  )
  const ids = cleared.map(({ id }) => id).join(', ')
  throw new ConversationApplicationError('invalid_input', `Local attachment ${ids} is unavailable`, {
    publicMessage: translate('desktop.vnext.conversation.attachmentsCleared', { names }),
  })
}

/**
 * Works in three steps: the recorded size against the limit, the reading, then the actual size
 * against the recorded one. What it returns therefore also keeps the limit.
 */
export async function readLocalAttachmentBlob({ fileName, size, localUri }: LocalAttachment): Promise<Blob> {
  // Tested first: a film would fill the memory.
  if (size > MAX_CONTENT_BYTES) throw new Error(`Local attachment ${fileName} exceeds the Runtime content limit`)
  const blob = await readBlob(localUri).catch((cause: unknown) => {
    throw new Error(`Local attachment ${fileName} could not be read`, { cause })
  })
  if (blob.size !== size) throw new Error(`Local attachment ${fileName} changed after it was stored`)
  return blob
}

interface Import {
  conversationId: string
  attachment: TurnAttachment
  local: LocalAttachment
  key: string
  cancellation: Cancellation
}

async function importOne(
  { content, cloudFiles }: AttachmentImportPorts,
  { conversationId, attachment: { artifactId, contentRef }, local, key, cancellation }: Import,
): Promise<ContentRef> {
  // A file found by its id may differ from what the reference describes; one found by content
  // passes this by definition.
  if (contentRef && !hasBytesOf(local, contentRef)) {
    throw new Error(`Local attachment ${local.fileName} is not the content that the message names`)
  }
  // Stays undefined when the content is already stored, which spares reading the file. The next
  // line needs `bytes` only in the other case.
  const bytes = contentRef ? undefined : await readLocalAttachmentBlob(local)
  const reference = contentRef ?? (await storeContent(content, local.mimeType, bytes!, key))
  if (!cloudFiles?.isNeeded(local.fileName, reference.media_type)) return reference

  let fileId: string = artifactId
  // Equal ids mean that the attachment is known only as a local file, so the cloud must get it
  // first. Any other id is taken as that of a cloud file.
  if (fileId === local.id) {
    // Content that was stored earlier hasn't been read in this run, so the file is read only now
    // that an upload needs it.
    const blob = bytes ?? (await readLocalAttachmentBlob(local))
    const file = new File([blob], local.fileName, { type: reference.media_type })
    fileId = (await cloudFiles.uploadFile(file)).file_id
  }
  // An upload can take long; an import that was cancelled meanwhile must not bind the file.
  requireNotCancelled(cancellation)
  const request = { conversation_id: conversationId, file_id: fileId, content_ref: reference }
  // Binding gets a key of its own, derived from that of the file, so that it can't be mistaken for
  // the storing of the content.
  await cloudFiles.bindContent(request, `${key}:bind`)
  return reference
}

/**
 * Base64 takes four characters for three bytes, so a file at the limit of 16,777,216 bytes becomes
 * 22,369,624 characters.
 */
async function storeContent(
  content: AttachmentImportPorts['content'],
  media_type: string,
  bytes: Blob,
  key: string,
): Promise<ContentRef> {
  const request = { schema_version: PRODUCT_AGENT_SCHEMA_VERSION, media_type, base64: await base64Of(bytes) } as const
  return (await content.putContent(request, key)).content_ref
}

function findByContent(stored: readonly LocalAttachment[], reference: ContentRef): LocalAttachment | undefined {
  // The media type must agree too, because the reference carries it along with the bytes. Of
  // several equal files the first is taken.
  return stored.find((each) => hasBytesOf(each, reference) && each.mimeType === reference.media_type)
}

function hasBytesOf({ sha256, size }: LocalAttachment, reference: ContentRef): boolean {
  // The reference holds its length as text: without `Number`, '5' would never equal 5.
  return reference.sha256 === sha256 && Number(reference.byte_length) === size
}

async function readBlob(uri: string): Promise<Blob> {
  const response = await fetch(uri)
  // `fetch` also resolves for a status such as 404, and the body of that answer would otherwise
  // pass for the file.
  if (!response.ok) throw new Error(`The shell answered with status ${response.status}`)
  return response.blob()
}

/** The browser encodes many megabytes beside the page's work. */
async function base64Of(blob: Blob): Promise<string> {
  const reader = new FileReader()
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  reader.onload = () => resolve()
  reader.onerror = () => reject(reader.error ?? new Error('The file cannot be read'))
  reader.readAsDataURL(blob)
  await promise
  const url = reader.result as string
  // The result has the form 'data:text/plain;base64,SGVsbG8='; the content is what follows the
  // first comma, here 'SGVsbG8=' for 'Hello'.
  return url.slice(url.indexOf(',') + 1)
}

/**
 * Looks at the state only at the moment of the call, so it has to be called again after longer
 * waits.
 */
function requireNotCancelled({ cancelled }: Cancellation): void {
  if (cancelled) throw new Error('Attachment import was cancelled')
}
