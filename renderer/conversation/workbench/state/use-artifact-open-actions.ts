import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import { computed, type Ref } from 'vue'
import type { DesktopAgentRuntimeClient } from '../../../agent-runtime/port/desktop-client.ts'
import { requireCommandResult } from '../../../shell/bridge/desktop-bridge.ts'
import { createLocalPreviewUrl, listLocalFileOpenMethods, openLocalFile } from '../../../shell/bridge/local-files.ts'
import { translate } from '../../../shell/text/translate.ts'
import { resolveDesktopWorkspace } from '../../../workspace-files/desktop-workspace-client.ts'
import type { ArtifactResolver } from '../../../workspace-files/file-preview.ts'
import type { ConversationArtifact, ConversationSnapshot } from '../../domain/snapshot.ts'
import { imageArtifactSource } from '../../projections/artifact-images.ts'
import type { ArtifactOpenActions } from '../definitions/artifact-open-actions.ts'
import { isDisplayAddress } from '../media/use-display-source.ts'
import { useConversationArtifactFileNames } from './artifact-file-names.ts'
import { isRuntimeArtifact } from './output-artifacts.ts'

export interface ArtifactOpenInputs {
  conversation: Readonly<Ref<ConversationSnapshot | undefined>>
  workspace: Readonly<Ref<{ readonly id: string; readonly path: string } | undefined>>
  client: DesktopAgentRuntimeClient
}

/** What can be done with the things that a conversation has delivered. */
export function useConversationArtifactOpenActions({ conversation, workspace, client }: ArtifactOpenInputs) {
  const methods = new Map<string, readonly LocalOpenMethod[]>()
  const hasRuntimeArtifacts = computed(() => conversation.value?.artifacts.values().some(isRuntimeArtifact) ?? false)

  /** With the conversation and, for a file in the user's folder, where that is. */
  function find(id: string) {
    const held = conversation.value
    const artifact = held?.artifacts.get(id as ConversationArtifact['id'])
    if (!held || !artifact) throw new Error(translate('desktop.chat.timeline.fileUnavailable'))
    const place = { workspaceRoot: workspace.value?.path ?? '' }
    return { artifact, conversationId: held.id, isRuntime: isRuntimeArtifact(artifact), place }
  }

  const actions: Required<Omit<ArtifactOpenActions, 'showKeptFiles'>> = {
    currentName: useConversationArtifactFileNames(
      computed(() => (conversation.value && hasRuntimeArtifacts.value ? conversation.value.id : '')),
    ),

    async previewUrl(id) {
      const { artifact, conversationId, isRuntime, place } = find(id)
      const source = imageArtifactSource(artifact)
      if (isDisplayAddress(source)) return source
      const url = isRuntime
        ? (await client.materializeArtifact(conversationId, id)).previewUrl
        : await createLocalPreviewUrl(source, place)
      if (!url) throw new Error(translate('desktop.chat.timeline.imageNotPreviewable'))
      return url
    },

    async listMethods(id) {
      const { artifact, conversationId, isRuntime, place } = find(id)
      const listed = isRuntime
        ? await client.listArtifactOpenMethods(conversationId, id)
        : requireCommandResult(await listLocalFileOpenMethods(artifact.source ?? '', place))
      methods.set(id, listed)
      return listed
    },

    async openWith(id, methodId) {
      const { artifact, conversationId, isRuntime, place } = find(id)
      const method = methods.get(id)?.find((each) => each.id === methodId)
      if (isRuntime) await client.openArtifact(conversationId, id, method)
      else await openLocalFile(artifact.source ?? '', { ...method, ...place })
    },
  }

  /** Finds what the agent holds, for whoever shows it. */
  const resolvePreviewTarget: ArtifactResolver = async (artifactId) => {
    const { conversationId: sessionId } = find(artifactId)
    // What has no folder of its own belongs to the default one.
    const { id: workspaceId, path: workspacePath } = workspace.value ?? {}
    const [{ createRuntimeArtifactRepository }, { artifactSharing }, place] = await Promise.all([
      import('../../../artifacts/repositories/runtime-artifact-repository.ts'),
      import('../../../artifacts/publication/page-sharing.ts'),
      resolveDesktopWorkspace({ workspaceId, workspacePath }),
    ])
    const repository = createRuntimeArtifactRepository({ client, sharing: artifactSharing.runtime })
    const artifact = await repository.get({ artifactId, sessionId, workspace: place })
    if (!artifact) throw new Error(translate('desktop.chat.timeline.fileUnavailable'))
    return { artifact, workspace: place, repository }
  }

  return { actions, resolvePreviewTarget }
}
