import { createReadStream } from 'node:fs'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { type ContentRef, ContentRefSchema } from '@quillstead/agent-protocol/common'
import type { FilePresentationPreviewSchema } from '@quillstead/agent-protocol/file_query'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import type { DeckDrawer } from '@quillstead/office-engine/deck/deck-drawer'
import type { DrawnDeck, DrawnPage } from '@quillstead/office-engine/deck/draw-deck'
import { v5 } from 'uuid'
import type { OpenedFile } from './found-file.ts'

/** Pictures of the slides of presentations, wherever those lie. They are drawn when somebody wants to see them. */
export interface SlidePreviews {
  /** Nothing for other files, and for a presentation that can't be drawn: pages then show its texts. */
  of(file: OpenedFile, signal: AbortSignal): Promise<MessageInitShape<typeof FilePresentationPreviewSchema> | undefined>
  /** One of these pictures, by the id of its content. */
  picture(file: OpenedFile, contentId: string, signal: AbortSignal): Promise<OpenedFile | undefined>
}

/** Pages refuse a preview that goes beyond any of these. */
const MAX_PAGES = 80
const MAX_PICTURE = 16 * 1024 * 1024
const MAX_PICTURES = 256 * 1024 * 1024

export function createSlidePreviews(decks: DeckDrawer, onFailure: (error: unknown) => void): SlidePreviews {
  async function draw({ content, stream }: OpenedFile, signal: AbortSignal): Promise<DrawnDeck | undefined> {
    if (content.mediaType !== PPTX_MEDIA_TYPE) return undefined
    const sha256 = Buffer.from(content.sha256!.value).toString('hex')
    try {
      const deck = await decks.draw({ sha256, stream }, { maxPages: MAX_PAGES, signal })
      return deck.sourceSha256 === sha256 && isSmallEnough(deck) ? deck : undefined
    } catch (error) {
      signal.throwIfAborted()
      onFailure(error)
      return undefined
    }
  }

  return {
    async of(file, signal) {
      const deck = await draw(file, signal)
      if (!deck) return undefined
      const { sourceSha256, rendererSha256, settingsSha256, pages } = deck
      return {
        sourceSha256,
        rendererSha256,
        settingsSha256,
        pages: pages.map((page) => ({ id: page.id, image: contentOf(page), leftOut: page.leftOut })),
      }
    },

    async picture(file, contentId, signal) {
      const deck = await draw(file, signal)
      const page = deck?.pages.find((one) => contentOf(one).contentId!.value === contentId)
      return page && { content: contentOf(page), stream: () => createReadStream(page.file) }
    },
  }
}

function isSmallEnough({ pages }: DrawnDeck): boolean {
  const bytes = pages.reduce((sum, { byteLength }) => sum + byteLength, 0)
  return bytes <= MAX_PICTURES && pages.every(({ byteLength }) => byteLength <= MAX_PICTURE)
}

/** Named after the slide too: two of them may look the same. */
function contentOf({ id, byteLength, sha256 }: DrawnPage): ContentRef {
  return create(ContentRefSchema, {
    contentId: { value: v5(`slide:${id}:${sha256}`, v5.URL) },
    mediaType: 'image/png',
    byteLength: BigInt(byteLength),
    sha256: { value: Buffer.from(sha256, 'hex') },
  })
}
