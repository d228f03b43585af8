/*
 * Gathers the files of a conversation from three places: attachments and tool writes that its runs
 * have brought, and artifacts. Each becomes a `FoundFile` whose `source` says how to find it
 * again, so what `list` gives out comes back to `find`, which looks it up anew and checks that it
 * belongs to the conversation. Tool writes are only claims about paths, so they count as far as
 * the folder still has the file, under its old or its new name. Where a file and an artifact share
 * a path, `list` shows one of them.
 */
import path from 'node:path'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { dependenciesOf } from '../artifacts/artifact-reads.ts'
import type { Artifact, ArtifactStore } from '../artifacts/artifact-store.ts'
import { presentationFile } from '../artifacts/published-deck.ts'
import type { ContentStore } from '../content/content-store.ts'
import type { ConversationRow } from '../ledger/tables/conversations.ts'
import type { BroughtAttachment, BroughtFilesReader, FileWrite } from './brought-files.ts'
import { mediaTypeOf, UNKNOWN_TYPE } from './file-contents.ts'
import type { FolderFiles } from './folder-files.ts'
import { FileRefusal, type FileSource, type FoundFile, notFound } from './found-file.ts'
import type { OwnFiles } from './own-files.ts'
import type { FindRenamed } from './renamed-files.ts'
import { isText as isTextContent } from './text-file.ts'

/** What belongs to a conversation: what people have attached to it, and what has come of the agent's work. */
export interface ConversationFiles {
  /** Newest first. */
  list(conversation: ConversationRow): Promise<FoundFile[]>
  /** Those of a conversation without a folder, which the user can change. */
  listOwn(conversation: ConversationRow): FoundFile[]
  /**
   * Refuses with `notFound` whatever doesn't belong to this conversation, just as if it didn't
   * exist.
   */
  find(conversation: ConversationRow, source: FileSource): Promise<FoundFile>
}

export interface ConversationFileDependencies {
  contents: ContentStore
  artifacts: ArtifactStore
  ownFiles: OwnFiles
  brought: BroughtFilesReader
  folderFiles: FolderFiles
  /**
   * Without it, a file that isn't at the path told counts as gone.
   */
  findRenamed?: FindRenamed
}

export function createConversationFiles(dependencies: ConversationFileDependencies): ConversationFiles {
  const { contents, artifacts, ownFiles, brought, folderFiles, findRenamed } = dependencies

  function attachedFile({ messageId, attachment, at }: BroughtAttachment): FoundFile {
    const { contentRef, displayName: name } = attachment
    const { contentId, mediaType, byteLength, sha256 } = plain(contentRef!)
    return {
      source: { case: 'attachment', value: { messageId: { value: messageId }, contentId } },
      // By this pages refer to what stands in a message, without asking first.
      revision: Buffer.from(sha256!.value).toString('hex'),
      name,
      mediaType,
      byteLength: Number(byteLength),
      modifiedAt: at,
      associatedAt: at,
      // Only opening looks into content of unknown type. If it proves to be text it gets a type by
      // its name, or text/plain when the name tells nothing; the list keeps the unknown type and
      // is spared the reading.
      async open() {
        const isText = mediaType === UNKNOWN_TYPE && isTextContent(await contents.read(contentRef!))
        const content = { ...plain(contentRef!), ...(isText && { mediaType: mediaTypeOf(name, true) }) }
        return { content, stream: () => contents.stream(contentRef!) }
      },
    }
  }

  function madeFile(
    { id, kind, title, current }: Artifact,
    source: FileSource = { case: 'artifact', value: { value: id } },
  ): FoundFile {
    // Only the current version is shown. Its id is the revision, so renewing an artifact changes
    // the revision while the source stays the same.
    const content = contents.byId(current.content)
    // For a presentation, type and size are those of the file that `presentationFile` describes,
    // while `content` and the stream in `open` remain what is stored.
    const described = kind === ArtifactKind.PRESENTATION ? presentationFile(contents, content) : content
    return {
      source,
      revision: current.id,
      name: title,
      // People see the text of a note, however it is kept.
      mediaType: kind === ArtifactKind.NOTE ? 'text/markdown' : described.mediaType,
      byteLength: Number(described.byteLength),
      modifiedAt: current.committed_at,
      associatedAt: current.committed_at,
      semanticKind: SEMANTIC_KINDS.get(kind),
      open: async () => ({
        content,
        stream: () => contents.stream(content),
        artifact: { id, version: current.version },
        dependencies: dependenciesOf(contents, current),
        described,
        ownFileId: ownFiles.idOf(id),
      }),
    }
  }

  /** Fails when it lies outside the folder, or isn't there any more. */
  async function writtenFile({ workspace }: ConversationRow, write: FileWrite): Promise<FoundFile> {
    if (workspace === null || path.isAbsolute(write.path)) throw notFound()
    const value = { invocationId: { value: write.invocationId }, path: write.path }
    const file = await folderFiles.find(workspace, write.path)
    // The source replaces the one from the folder and carries the path used here. For a renamed
    // file that is the new path, which the call itself never told, so `find` needs `findByCall` to
    // get back to it.
    return { ...file, workspaceId: workspace, source: { case: 'nativeCreation', value }, associatedAt: write.at }
  }

  /** Under the name that it has now. Nothing if it is gone. */
  async function presentFile(conversation: ConversationRow, write: FileWrite): Promise<PresentFile | undefined> {
    const { workspace } = conversation
    const file = await writtenFile(conversation, write).catch(unlessRefused)
    if (file) return { write, path: write.path, file }
    // The refusal above doesn't say why. Without a folder, or with an absolute path, there is
    // nothing to look for under another name.
    if (workspace === null || path.isAbsolute(write.path)) return undefined
    const renamed = await findRenamed?.(workspace, write.path)
    if (renamed === undefined) return undefined
    const found = await writtenFile(conversation, { ...write, path: renamed }).catch(unlessRefused)
    // Keeps both names: `write.path` as told, which artifacts are compared with, and `path` as it
    // is now, by which files are told apart.
    return found && { write, path: renamed, file: found }
  }

  /** By another path than the call has told: of a renamed file, or of what a page is shown with that it has written. */
  async function findByCall(conversation: ConversationRow, writes: readonly FileWrite[], wanted = '') {
    // Tries each write of the call: first whether its file now lies at the wanted path, then
    // whether the wanted path is among the files of its site. Other paths are refused, so the id
    // of a call doesn't open just any file of the folder.
    for (const write of writes) {
      const present = await presentFile(conversation, write)
      if (present?.path === wanted) return present.file
      const beside = [...(present?.file.site?.files.values() ?? [])]
      if (beside.includes(wanted)) return writtenFile(conversation, { ...write, path: wanted })
    }
    throw notFound()
  }

  return {
    async list(conversation) {
      const { attachments, writes } = await brought.read(conversation.id)
      const made = artifacts.ofConversation(conversation.id)
      // A published presentation goes its own way. Any other is a copy, which counts when the file is gone.
      const decks = new Set(made.filter(({ kind }) => kind === ArtifactKind.PRESENTATION).map((deck) => deck.path))
      // The last write of a path wins, but a `Map` keeps the place of the first. Writes of a, b
      // and a again at 1, 2 and 3 give a at 3 before b at 2, which is why the found ones are
      // sorted by time below.
      const latest = new Map(writes.filter((write) => !decks.has(write.path)).map((write) => [write.path, write]))
      const present = await Promise.all([...latest.values()].map((write) => presentFile(conversation, write)))
      const found = present.filter((one) => one !== undefined)
      // Holds only paths whose file was found. An artifact with such a path is left out of the
      // list; one whose file is gone stays in.
      const told = new Set<string | null>(found.map(({ write }) => write.path))
      // Written before and after it was renamed, a file is still one: the newest call brings it.
      found.sort((one, other) => one.write.at - other.write.at)
      // By the present path: if old.md has become new.md and a later call wrote new.md, both have
      // this key and the later one remains.
      const written = new Map(found.map(({ path, file }) => [path, file]))
      const files = [
        ...attachments.map(attachedFile),
        ...made.filter((artifact) => !told.has(artifact.path)).map((artifact) => madeFile(artifact)),
        ...written.values(),
      ]
      // All three kinds set `associatedAt`. For a written file it is the time of the call, not
      // that of the last change on the disk.
      return files.sort((one, other) => other.associatedAt! - one.associatedAt!)
    },

    // These carry the id of the own file, not that of its artifact, so `find` takes them through
    // `resource`.
    listOwn: ({ id }) =>
      ownFiles
        .ofConversation(id)
        .map((file) => madeFile(file.artifact, { case: 'resource', value: { value: file.id } })),

    async find(conversation, source) {
      const { id } = conversation
      const missing = (): never => {
        throw notFound()
      }
      switch (source.case) {
        case 'artifact': {
          const artifact = artifacts.find(source.value.value ?? '')
          return artifact?.conversation === id ? madeFile(artifact) : missing()
        }
        case 'resource': {
          const file = ownFiles.find(source.value.value ?? '')
          return file?.conversation === id ? madeFile(file.artifact, source) : missing()
        }
        case 'attachment': {
          const { messageId, contentId } = source.value
          const { attachments } = await brought.read(id)
          // Both ids must match, since the same content may be attached to several messages.
          const found = attachments.find(
            (one) =>
              one.messageId === messageId?.value && one.attachment.contentRef?.contentId?.value === contentId?.value,
          )
          return found ? attachedFile(found) : missing()
        }
        case 'nativeCreation': {
          const { invocationId, path: wanted } = source.value
          const { writes } = await brought.read(id)
          const ofCall = writes.filter((write) => write.invocationId === invocationId?.value)
          const told = ofCall.find((write) => write.path === wanted)
          // A path that the call has told is looked up directly. One it hasn't, like new.md after
          // old.md was renamed, has to be traced from the call's writes.
          return told ? writtenFile(conversation, told) : findByCall(conversation, ofCall, wanted)
        }
        default:
          return missing()
      }
    },
  }
}

interface PresentFile {
  write: FileWrite
  /** Where it lies now. */
  path: string
  file: FoundFile
}

/**
 * Turns a refusal into undefined, so that one missing file doesn't spoil the list. Any other error
 * goes on and fails the whole call.
 */
function unlessRefused(error: unknown): undefined {
  if (!(error instanceof FileRefusal)) throw error
}

/** Pages want a media type without parameters. */
function plain(content: ContentRef): ContentRef {
  // Cuts from the first semicolon, with the blanks before it: text/plain;charset=utf-8 becomes
  // text/plain. It returns a copy, and contents are still read by the original reference.
  return { ...content, mediaType: content.mediaType.replace(/\s*;.*/s, '') }
}

/** Other artifacts are files like any other. */
const SEMANTIC_KINDS: ReadonlyMap<ArtifactKind, string> = new Map([
  [ArtifactKind.NOTE, 'note'],
  [ArtifactKind.PRESENTATION, 'presentation'],
  [ArtifactKind.IMAGE, 'image'],
  [ArtifactKind.VIDEO, 'video'],
])
