/*
 * Builds one encoded snapshot of a conversation for its current ledger head and gives that same
 * object to each caller until the head moves. A read lays the conversation out as a window,
 * gathers the content references in it into a manifest, seals the result with a checksum and
 * encodes it. Texts stored while the window is laid out stay in memory with that snapshot, so they
 * go when it goes. The snapshot also gates its contents: a reference has to match one in the
 * manifest before its bytes can be streamed.
 */
import { createHash } from 'node:crypto'
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import {
  type ContentRef,
  ContentRefSchema,
  type LedgerCursorSchema,
  Sha256Schema,
} from '@quillstead/agent-protocol/common'
import { ConversationProjectionSnapshotSchema } from '@quillstead/agent-protocol/runtime'
import { MAX_SNAPSHOT_BYTES } from '@quillstead/types/shared-project-limits'
import { v5 } from 'uuid'
import type { Conversations } from '../../conversations.ts'
import type { TextPlace } from '../../ledger/outputs.ts'
import { cursorAt } from '../../projection/conversation-view.ts'
import { HomeRefusal, REFUSAL } from '../contract.ts'

/** Conversations as members get them, each at one moment. */
export interface SnapshotReader {
  read(conversationId: string): SharedSnapshot
}

export interface SharedSnapshot {
  readonly conversationId: string
  readonly cursor: MessageInitShape<typeof LedgerCursorSchema>
  readonly snapshotId: { value: string }
  readonly checksum: { value: Uint8Array }
  /** An encoded `ConversationProjectionSnapshot`. */
  readonly image: Uint8Array
  /**
   * SHA-256 of the whole image, checksum field included, so it differs from `checksum`, which is
   * taken while that field is still unset.
   */
  readonly digest: Uint8Array
  readonly contents: readonly ContentRef[]
  /** Null for a content that the snapshot doesn't name, whether it exists or not. */
  content(wanted: ContentRef): SharedContent | null
}

export interface SharedContent {
  contentRef: ContentRef
  stream(): AsyncIterable<Uint8Array>
}

/** The screens of members show no more. */
export const NEWEST_MESSAGES = 100
/**
 * A ninth conversation pushes out the one whose snapshot was built longest ago. Being read again
 * doesn't renew a place, since a hit returns before the map is touched.
 */
const MAX_KEPT = 8

/** All members who look at a conversation get the same snapshot of it, until it changes. */
export function createSnapshotReader(conversations: Conversations, messages: number): SnapshotReader {
  const { ledger, windows } = conversations
  const kept = new Map<string, SharedSnapshot & { head: number }>()

  return {
    read(conversationId) {
      // The ledger must have this conversation; an unknown id throws on the next use of it rather
      // than answering null.
      const conversation = ledger.conversation(conversationId)!
      const known = kept.get(conversationId)
      if (known?.head === conversation.head) return known
      // Made anew for each snapshot, and held by its `content` method, so that replaced snapshots
      // take their texts with them.
      const texts = createGrowingTexts(conversations)
      const { snapshot } = windows.read(conversation, { messages, place: texts.place })
      // Keyed by id, so a content that several messages name stands in the manifest once.
      const named = new Map(Array.from(contentsIn(snapshot), (content) => [content.contentId!.value, content]))
      snapshot.contentManifest = [...named.values()]
      // The checksum covers the snapshot with its manifest but without itself. Whoever checks it
      // has to clear the field and encode again, so the manifest must be filled in before this.
      snapshot.checksum = undefined
      const checksum = sha256(toBinary(ConversationProjectionSnapshotSchema, snapshot))
      snapshot.checksum = create(Sha256Schema, { value: checksum })
      const image = toBinary(ConversationProjectionSnapshotSchema, snapshot)
      // Thrown before anything is kept, so the next read builds the snapshot again, and an older
      // one stays in the map until then.
      if (image.length > MAX_SNAPSHOT_BYTES) throw new HomeRefusal(REFUSAL.tooMuch)

      const made = {
        conversationId,
        head: conversation.head,
        cursor: cursorAt(conversation, conversation.head),
        snapshotId: snapshot.snapshotId!,
        checksum: { value: checksum },
        image,
        digest: sha256(image),
        contents: snapshot.contentManifest,
        content(wanted: ContentRef): SharedContent | null {
          const contentRef = named.get(wanted.contentId?.value ?? '')
          // The id alone is not enough. A request with the right id but another length, type or
          // digest gets null.
          return contentRef && isSame(contentRef, wanted)
            ? { contentRef, stream: () => texts.stream(contentRef) }
            : null
        },
      }
      // Setting a key that is already there would leave it at its old place in the map. Deleting
      // it first moves it to the end, so the first key is the oldest build.
      kept.delete(conversationId)
      kept.set(conversationId, made)
      if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!)
      return made
    },
  }
}

/** Each new word would leave another content behind for good if these texts were kept with all others. */
function createGrowingTexts({ contents }: Conversations): {
  place: TextPlace
  stream(content: ContentRef): AsyncIterable<Uint8Array>
} {
  const texts = new Map<string, Uint8Array>()
  const find = (content: ContentRef): Uint8Array | undefined => texts.get(content.contentId!.value)
  return {
    place: {
      store(text, mediaType) {
        const bytes = Buffer.from(text)
        const digest = sha256(bytes)
        // Derived from type and digest: the same text of the same type gets the same id in every
        // snapshot, while another type gives it another id.
        const id = v5(`${mediaType} ${digest.toString('hex')}`, v5.URL)
        texts.set(id, bytes)
        return create(ContentRefSchema, {
          contentId: { value: id },
          mediaType,
          byteLength: BigInt(bytes.length),
          sha256: { value: digest },
        })
      },
      load: (content) => find(content) ?? contents.load(content),
    },
    async *stream(content) {
      const text = find(content)
      // An empty text is still a buffer and thus counts as found; it comes as one empty piece.
      if (text) yield text
      else yield* contents.stream(content)
    },
  }
}

/** Wherever they stand in a message. */
function* contentsIn(value: unknown): Generator<ContentRef> {
  // Bytes are left out here because `Object.values` would otherwise walk through them one by one.
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return
  if ((value as { $typeName?: string }).$typeName === ContentRefSchema.typeName) yield value as ContentRef
  else for (const inner of Object.values(value)) yield* contentsIn(inner)
}

/**
 * Compares the encoded forms, so every encoded field counts and not just the id.
 */
function isSame(one: ContentRef, other: ContentRef): boolean {
  return Buffer.compare(toBinary(ContentRefSchema, one), toBinary(ContentRefSchema, other)) === 0
}

function sha256(bytes: Uint8Array): Buffer {
  return createHash('sha256').update(bytes).digest()
}
