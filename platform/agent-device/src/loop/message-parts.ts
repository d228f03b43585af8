import type { AttachmentRef } from '@quillstead/agent-protocol/conversation_records'
import type { RunJournal, RunSheet } from '../ledger/run-journal.ts'
import { isText } from '../tools/files/text-file.ts'
import type { MessagePart } from './providers/model-format.ts'

const MAX_TEXT = 64 * 1024
const MAX_IMAGE = 5 * 1024 * 1024
/** What models that see take. */
const IMAGE_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

/** What the user has sent, with as much of the attachments as the model can take in. */
export function messageParts(journal: RunJournal, { message, route }: RunSheet): MessagePart[] {
  const text = Buffer.from(journal.load(message.content)).toString()
  const parts = message.attachments.map((attachment) => attachmentPart(journal, attachment, route?.vision ?? false))
  // Providers refuse empty texts.
  return text.trim() === '' && parts.length > 0 ? parts : [{ text: text.trim() === '' ? '…' : text }, ...parts]
}

function attachmentPart(journal: RunJournal, attachment: AttachmentRef, canSee: boolean): MessagePart {
  const { contentRef, displayName } = attachment
  const { mediaType, byteLength } = contentRef!
  if (IMAGE_TYPES.has(mediaType) && byteLength <= MAX_IMAGE && canSee) {
    return { image: journal.load(contentRef!), mediaType }
  }
  const name = `The user has attached “${displayName}” (${mediaType}, ${byteLength} bytes)`
  if (byteLength <= MAX_TEXT) {
    const bytes = journal.load(contentRef!)
    if (isText(bytes)) return { text: `${name}:\n${Buffer.from(bytes).toString()}` }
  }
  return { text: `${name}. You can’t see what is in it: say so if it matters.` }
}
