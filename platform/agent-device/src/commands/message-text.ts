import { isUtf8 } from 'node:buffer'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import type { SubmitMessageCommand } from '@quillstead/agent-protocol/runtime'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'

/** Not empty: pages take a content without any length for a missing one, and then the message. */
const NO_WORDS = ' '

/**
 * What the user has said. Pages and models read it as a text; a page that couldn't would never open the conversation
 * again. A message of attachments alone names the first of them here too, whatever is in it.
 */
export function messageText(contents: ContentStore, { content, attachmentRefs }: SubmitMessageCommand): ContentRef {
  if (content.case === undefined) throw new DeviceFailure('INVALID_COMMAND', 'The message is incomplete')
  if (content.case === 'text') return contents.store(content.value || NO_WORDS, 'text/plain')
  const reference = contents.require(content.value)
  const { value: id } = reference.contentId!
  const isAttached = attachmentRefs.some(({ contentRef }) => contentRef?.contentId?.value === id)
  if (isAttached || reference.byteLength === 0n) return contents.store(NO_WORDS, 'text/plain')
  if (isUtf8(contents.load(reference))) return reference
  throw new DeviceFailure('INVALID_COMMAND', 'The message is no text')
}
