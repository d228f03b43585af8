import { randomUUID } from 'node:crypto'
import { Type } from '@sinclair/typebox'
import type { ArtifactStore } from '../../artifacts/artifact-store.ts'
import type { ContentStore } from '../../content/content-store.ts'
import { mediaTypeOf } from '../../files/file-contents.ts'
import type { OwnFile, OwnFiles } from '../../files/own-files.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import { partOf, tellPart } from '../files/text-file.ts'
import { ToolFailure } from '../tool-failure.ts'
import { defineTool, type Tool } from '../tool.ts'
import { titleOf } from './titles.ts'

export interface OwnFileToolDependencies {
  journal: RunJournal
  contents: ContentStore
  artifacts: ArtifactStore
  ownFiles: OwnFiles
}

/** For conversations without a folder. The user can change these files, so the agent must know what is in them. */
export function createOwnFileTools(dependencies: OwnFileToolDependencies): { create: Tool; read: Tool } {
  const { journal, contents, artifacts, ownFiles } = dependencies
  const name = Type.String({ minLength: 1, description: 'Such as letter.md' })

  function fileNamed(conversationId: string, wanted: string): OwnFile | undefined {
    return ownFiles.ofConversation(conversationId).find((file) => file.name === wanted)
  }

  /** What the user has written must not be lost. */
  function requireKnown({ id, conversation, artifact: { current }, name: known }: OwnFile): void {
    const isByUser = current.invocation === null
    if (!isByUser || journal.kept(conversation).get(`read:${id}`) === current.id) return
    throw new ToolFailure(`The user has changed ${known} since. Read it with resource_file_read, then write it anew.`)
  }

  const create = defineTool({
    key: 'resource.file.create@2',
    name: 'resource_file_create',
    description: 'Writes a text file that stays in this conversation, or a whole new version of it.',
    parameters: Type.Object({ name, content: Type.String() }),
    run({ name: wanted, content }, _, { conversationId, invocationId }) {
      const fileName = titleOf(wanted)
      if (/[\\/]/.test(fileName)) throw new ToolFailure('There are no folders here. Give the file a plain name.')
      const known = fileNamed(conversationId, fileName)
      if (known) requireKnown(known)
      return {
        file_id: known?.artifact.id ?? invocationId,
        file_node_id: known?.id ?? randomUUID(),
        name: fileName,
        content_id: contents.store(content, mediaTypeOf(fileName, true)).contentId!.value,
      }
    },
    tell: ({ name: written }) => `${written} is written.`,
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
    run({ name: wanted, line_start, line_end }, _, { conversationId }) {
      const file = fileNamed(conversationId, wanted)
      if (!file) throw new ToolFailure(`There is no file named ${wanted} in this conversation`)
      const { id, artifact } = file
      const text = Buffer.from(contents.load(contents.byId(artifact.current.content))).toString()
      journal.keep(conversationId, `read:${id}`, artifact.current.id)
      return { file_id: artifact.id, file_node_id: id, name: wanted, ...partOf(wanted, text, line_start, line_end) }
    },
    tell: ({ name: told, ...part }) => tellPart(told, part),
  })

  return { create, read }
}
