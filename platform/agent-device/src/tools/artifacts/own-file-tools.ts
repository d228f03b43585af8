import { randomUUID } from 'node:crypto'
import { Type } from '@sinclair/typebox'
import type { ArtifactStore, WorkingCall } from '../../artifacts/artifact-store.ts'
import type { ContentStore } from '../../content/content-store.ts'
import type { ReadNamed } from '../../documents/document-writer.ts'
import { mediaTypeOf } from '../../files/file-contents.ts'
import type { OwnFile, OwnFiles } from '../../files/own-files.ts'
import { partOf, tellPart } from '../../files/text-file.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type Tool } from '../../tool-contract/tool.ts'
import { readText } from '../files/readable-text.ts'
import { type DocumentTools, HOW_TO_WRITE_DOCUMENTS } from '../files/written-document.ts'
import { titleOf } from './titles.ts'

export interface OwnFileToolDependencies extends DocumentTools {
  journal: RunJournal
  contents: ContentStore
  artifacts: ArtifactStore
  ownFiles: OwnFiles
}

/** For conversations without a folder. The user can change these files, so the agent must know what is in them. */
export function createOwnFileTools(dependencies: OwnFileToolDependencies): { create: Tool; read: Tool } {
  const { journal, contents, artifacts, ownFiles, texts, writer } = dependencies
  const name = Type.String({ minLength: 1, description: 'Such as letter.md' })

  /** What the user has written, or had written, is no business of whoever writes from a messenger. */
  function fileNamed({ conversationId, runId }: WorkingCall, wanted: string): OwnFile | undefined {
    const isForChat = isFromChat(runId)
    return ownFiles
      .ofConversation(conversationId)
      .find(({ name, artifact }) => name === wanted && (!isForChat || isFromChat(artifact.current.run)))
  }

  function isFromChat(runId: string): boolean {
    return journal.read(runId).chat !== undefined
  }

  /** What the user has written must not be lost. */
  function requireKnown({ id, conversation, artifact: { current }, name: known }: OwnFile): void {
    const isByUser = current.invocation === null
    if (!isByUser || journal.kept(conversation).get(`read:${id}`) === current.id) return
    throw new ToolFailure(`The user has changed ${known} since. Read it with resource_file_read, then write it anew.`)
  }

  const load = ({ artifact }: OwnFile): Uint8Array => contents.load(contents.byId(artifact.current.content))

  /** What was attached can be shown too. */
  function loadNamed(wanted: string, call: WorkingCall): Uint8Array {
    const plain = wanted.replace(/^\.\//, '')
    const file = fileNamed(call, plain)
    if (file) return load(file)
    const attached = journal.upTo(call.runId).flatMap(({ message }) => message.attachments)
    const found = attached.find(({ displayName }) => displayName === plain)
    if (found) return journal.load(found.contentRef!)
    throw new ToolFailure(`There is no file named ${wanted} in this conversation`)
  }

  const create = defineTool({
    key: 'resource.file.create@2',
    name: 'resource_file_create',
    description: `Writes a file that stays in this conversation, or a whole new version of it. ${HOW_TO_WRITE_DOCUMENTS}`,
    parameters: Type.Object({ name, content: Type.String() }),
    async run({ name: wanted, content }, _, call) {
      const { invocationId, signal } = call
      const fileName = titleOf(wanted)
      if (/[\\/]/.test(fileName)) throw new ToolFailure('There are no folders here. Give the file a plain name.')
      const known = fileNamed(call, fileName)
      if (known) requireKnown(known)
      const kind = writer.kindOf(fileName)
      const read: ReadNamed = async (name) => loadNamed(name, call)
      const { bytes, remarks } = kind
        ? await writer.write(kind, content, read, signal, known && load(known))
        : { bytes: Buffer.from(content), remarks: [] }
      const stored = await contents.receive(bytes, mediaTypeOf(fileName, kind === null))
      return {
        file_id: known?.artifact.id ?? invocationId,
        file_node_id: known?.id ?? randomUUID(),
        name: fileName,
        content_id: stored.contentId!.value,
        ...(remarks.length > 0 && { remarks }),
      }
    },
    tell: ({ name: written, remarks = [] }) => [`${written} is written.`, ...remarks].join('\n'),
    commit({ file_id, file_node_id: id, name: written, content_id }, call) {
      const content = contents.byId(content_id)
      const known = ownFiles.find(id)
      if (known) {
        // The user may have saved it a moment ago.
        requireKnown(known)
        artifacts.renew(call, file_id, content)
      } else {
        ownFiles.create(call, { id, name: written, content })
      }
    },
  })

  const read = defineTool({
    key: 'resource.file.read@3',
    name: 'resource_file_read',
    description: 'Reads a file of this conversation, in parts. It tells line numbers as read_file does.',
    parameters: Type.Object({
      name,
      line_start: Type.Optional(Type.Integer({ minimum: 1 })),
      line_end: Type.Optional(Type.Integer({ minimum: 1 })),
    }),
    async run({ name: wanted, line_start, line_end }, _, call) {
      const { conversationId, signal } = call
      const file = fileNamed(call, wanted)
      if (!file) throw new ToolFailure(`There is no file named ${wanted} in this conversation`)
      const { id, artifact } = file
      const text = await readText(Buffer.from(load(file)), wanted, texts, signal)
      journal.keep(conversationId, `read:${id}`, artifact.current.id)
      return { file_id: artifact.id, file_node_id: id, name: wanted, ...partOf(wanted, text, line_start, line_end) }
    },
    tell: ({ name: told, ...part }) => tellPart(told, part),
  })

  return { create, read }
}
