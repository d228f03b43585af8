/*
 * Gathers the pictures of a conversation into one numbered list without repeats. Each entry gives
 * its attachments, then its image artifacts, then the pictures in its text, each with a key made
 * from its source. The first picture with a key stays and later ones are dropped, so the order of
 * those three groups decides which origin a repeated picture shows. Results are remembered per
 * list and per entry.
 */
import { createMarkdownParser, type MarkdownNode } from '../../../shell/markdown/markdown-parser.ts'
import { fileNameOfPath } from '../../../artifacts/model/artifact-paths.ts'
import { pathBeside } from '../../../artifacts/model/path-beside.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import { oncePer } from '../../domain/stable-results.ts'
import {
  imageArtifactSource,
  isImageArtifact,
  stripDuplicateArtifactImages,
} from '../../projections/artifact-images.ts'
import type { WorkbenchImageItem } from '../definitions/workbench-images.ts'
import { isImageAttachmentLike, isInlineImageSource, rewriteMediaReferences } from '../media/media-references.ts'
import { isAddress } from './workspace-sources.ts'

/** Every image of a conversation, once, in the order in which they came. */
export const conversationImages = oncePer((entries: readonly ConversationEntry[]): readonly WorkbenchImageItem[] => {
  const images = new Map<string, WorkbenchImageItem>()
  // An entry with blocks is replaced by them, so pictures are looked for in the blocks alone.
  for (const entry of entries.flatMap((each) => each.blocks ?? [each])) {
    for (const { key, item } of imagesOfEntry(entry)) {
      // The size before the insertion is the next free number, so orders run 0, 1, 2 without gaps
      // even when repeats are skipped.
      if (!images.has(key)) images.set(key, { ...item, order: images.size })
    }
  }
  return [...images.values()]
})

/** The same picture under the same text, whatever it was asked for by. Pictures can be their own addresses. */
export function imageSourceKey(source: string): string {
  const plain = source.trim()
  // A data address holds the whole picture, so a short key of length and hash stands for it:
  // "data:image/gif;base64,R0" begins with "data:24:".
  if (/^data:/i.test(plain)) return `data:${plain.length}:${hashOf(plain)}`
  // Only addresses lose their fragment, since "#" may belong to the name of a local file. The
  // query stays and tells pictures apart.
  return isAddress(plain) ? plain.replace(/#.*$/s, '') : plain
}

interface FoundImage {
  readonly key: string
  readonly item: Omit<WorkbenchImageItem, 'order'>
}

/** Few entries change at a time. */
const imagesOfEntry = oncePer((entry: ConversationEntry): readonly FoundImage[] => {
  const messageId = entry.messageId ?? entry.id
  const messageRole = entry.participantKind === 'user' ? 'user' : 'assistant'
  const from = (source: string, item: Pick<WorkbenchImageItem, 'id' | 'source'> & Partial<WorkbenchImageItem>) => {
    // Empty strings fall through as well, so a blank title gives way to the alt text and then to
    // the file name.
    const title = item.title || item.alt || nameOf(item.localPath ?? source)
    const named = { ...item, title, alt: item.alt || title }
    return { key: imageSourceKey(source), item: { src: source, messageId, messageRole, ...named } as const }
  }

  const attached = (entry.attachments ?? []).flatMap(({ name, path = '', mediaType, kind }) => {
    if (!isImageAttachmentLike({ kind, mimeType: mediaType, name, path }) || !isInlineImageSource(path)) return []
    const id = `${messageId}:attachment:${imageSourceKey(path)}`
    return from(path, { id, source: 'attachment', title: name, ...(mediaType && { mimeType: mediaType }) })
  })
  const delivered = entry.artifacts.filter(isImageArtifact).map((artifact) => {
    const { id, name, mediaType } = artifact
    const source = imageArtifactSource(artifact)
    const localPath = source && !isAddress(source) ? { localPath: source } : {}
    // Without a source the name stands in as the address, but it can't serve as a key.
    const found = from(source || name, { id, source: 'artifact', mimeType: mediaType, ...localPath })
    // Two of them may have the same name.
    return source ? found : { ...found, key: `artifact:${id}` }
  })
  const text = stripDuplicateArtifactImages(entry.text, entry.artifacts)
  // Text of other kinds of entries, such as tools, is not searched.
  const shown = entry.kind === 'message' ? imagesInText(text) : []
  const inText = shown.map(({ src = '', alt, title }) => {
    const localPath = pathBeside('', src)
    return from(src, {
      id: `${messageId}:image:${imageSourceKey(src)}`,
      source: 'message',
      ...(title && { title }),
      ...(alt && { alt }),
      ...(localPath && { localPath }),
    })
  })
  return [...attached, ...delivered, ...inText]
})

function imagesInText(text: string): MarkdownNode[] {
  const illustrated = rewriteMediaReferences(text)
  // Spares most texts the parser. It has to look at the rewritten text, because a MEDIA line has
  // no image markup before.
  if (!/!\[|<img\b/i.test(illustrated)) return []
  return createMarkdownParser().parse(illustrated).flatMap(imagesInNode)
}

function imagesInNode(node: MarkdownNode): MarkdownNode[] {
  if (node.type === 'image') return node.src ? [node] : []
  const { children = [], items = [], header, rows = [], cells = [] } = node
  return [...children, ...items, ...(header ? [header] : []), ...rows, ...cells].flatMap(imagesInNode)
}

function nameOf(source: string): string {
  return /^data:/i.test(source) ? '' : fileNameOfPath(source.replace(/[?#].*$/s, ''))
}

/** Tells texts of the same length apart. */
function hashOf(text: string): string {
  let hash = 0
  // Wraps to 32 bits at each step: "ab" gives 97, then 97 * 31 + 98 = 3105, which is "2e9" in base
  // 36.
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0
  // Made unsigned first, so that no key has a minus sign.
  return (hash >>> 0).toString(36)
}
