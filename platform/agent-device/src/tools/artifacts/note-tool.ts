import { NOTE_DOCUMENT_SCHEMA } from '@quillstead/artifact-contract/note-document'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { Type } from '@sinclair/typebox'
import type { ArtifactStore } from '../../artifacts/artifact-store.ts'
import type { ContentStore } from '../../content/content-store.ts'
import { defineTool, type Tool } from '../../tool-contract/tool.ts'
import { titleOf } from './titles.ts'

export const NOTE_TOOL = 'artifact_note_create'

export function createNoteTool(artifacts: ArtifactStore, contents: ContentStore): Tool {
  return defineTool({
    key: 'artifact.note.create@1',
    name: NOTE_TOOL,
    description:
      'Writes a note that stays beside the conversation, in Markdown: for what the user will want to keep or read again.',
    parameters: Type.Object({
      title: Type.String({ minLength: 1 }),
      content: Type.String({ minLength: 1 }),
      category: Type.Optional(Type.String()),
      tags: Type.Optional(Type.Array(Type.String(), { maxItems: 20 })),
    }),
    run({ title, content, category = '', tags = [] }, _, { invocationId }) {
      const name = titleOf(title)
      const document = { schema_version: NOTE_DOCUMENT_SCHEMA, title: name, content, category, tags }
      const { contentId } = contents.store(JSON.stringify(document), 'application/json')
      return { artifact_id: invocationId, title: name, content_id: contentId!.value }
    },
    tell: ({ title }) => `The note “${title}” is there.`,
    commit: ({ title, content_id }, call) =>
      artifacts.create(call, { kind: ArtifactKind.NOTE, title, content: contents.byId(content_id) }),
  })
}
