import type { DeckPublisher } from '../../artifacts/published-deck.ts'
import type { Ledger } from '../../ledger/ledger.ts'
import type { ToolSource } from '../../tool-contract/tool.ts'
import { createNoteTool } from './note-tool.ts'
import { createOwnFileTools, type OwnFileToolDependencies } from './own-file-tools.ts'
import { createPublishTool } from './publish-tool.ts'

export interface ArtifactToolDependencies extends OwnFileToolDependencies {
  ledger: Ledger
  decks: DeckPublisher
}

/** For what the user shall find again when the conversation has gone on. */
export function createArtifactTools(dependencies: ArtifactToolDependencies): ToolSource {
  const { ledger, artifacts, contents, ownFiles, decks } = dependencies
  const noteTool = createNoteTool(artifacts, contents)
  const publishTool = createPublishTool(artifacts, contents, decks)
  const ownFileTools = createOwnFileTools(dependencies)

  return {
    servesMembers: true,
    tools({ conversationId, folder, isShared, isNarrow }) {
      if (isShared) return [noteTool]
      if (folder !== null) return [noteTool, publishTool]
      // The folder of a conversation may be gone for now only.
      if (ledger.conversation(conversationId)!.workspace !== null) return [noteTool]
      const hasFiles = !isNarrow || ownFiles.ofConversation(conversationId).length > 0
      return [noteTool, ownFileTools.create, ...(hasFiles ? [ownFileTools.read] : [])]
    },
  }
}
