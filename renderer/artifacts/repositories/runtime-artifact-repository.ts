/*
 * Lists, reads, exports and opens the artifacts of an agent's conversations through the runtime
 * client. Reading first fetches the artifact again and refuses it if its version or conversation
 * is no longer the one shown. Content then goes through a shared reader; a presentation without a
 * page source also asks for its file, and is drawn from that file if it was modified outside. The
 * calls that open or export need a conversation id and go to the client without such a reload.
 */
import type { ProductArtifact } from '@quillstead/types/artifacts'
import type { DesktopAgentRuntimeClient } from '../../agent-runtime/port/desktop-client.ts'
import { codeOf } from '../../shell/diagnostics/thrown-values.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import {
  type ArtifactReadResult,
  type ArtifactRepository,
  type ArtifactRequest,
  NO_ARTIFACT_CAPABILITIES,
} from '../model/artifact-repository.ts'
import {
  canShareRuntimeArtifact,
  type PreviewArtifact,
  previewArtifactFromRuntimeArtifact,
  requireArtifactConversationId,
} from '../model/preview-artifact.ts'
import type { ArtifactSharing } from '../publication/artifact-sharing.ts'
import { createRuntimeArtifactContentReader } from '../reading/content-reader.ts'
import { readLocalPresentationRecord } from './local-presentation.ts'

export type ArtifactClient = Pick<
  DesktopAgentRuntimeClient,
  | 'getArtifact'
  | 'listArtifacts'
  | 'readContent'
  | 'materializeArtifact'
  | 'exportArtifact'
  | 'listArtifactOpenMethods'
  | 'openArtifact'
  | 'revealArtifact'
>

const MAX_PAGE = 200

/** What the agent has made in its conversations. Each request asks it anew. Without `sharing` nothing is shared. */
export function createRuntimeArtifactRepository({
  client,
  sharing,
}: {
  client: ArtifactClient
  sharing?: ArtifactSharing
}) {
  // Content is read on behalf of a conversation, so an artifact without one is refused before the
  // client is asked.
  const reader = createRuntimeArtifactContentReader(async ({ sessionId }, reference, signal) => {
    if (!sessionId) throw new ArtifactFailure('contentUnauthorized')
    // Readers overwrite what they were given, and somebody may keep these bytes.
    return Uint8Array.from(await client.readContent(reference, signal, sessionId))
  })

  async function readPresentation({ artifact, workspace }: ArtifactRequest): Promise<ArtifactReadResult> {
    const read = await reader.read(artifact)
    // With a page source the pictures don't depend on a file, so none is made.
    if (read.presentation?.office) return { ...read, openable: true }

    const file = await client
      .materializeArtifact(requireArtifactConversationId(artifact), artifact.id)
      .catch((error: unknown) => {
        // With these codes there is no file but the stored content is still good, so the error
        // becomes undefined and `read` is returned below. Anything else, such as a lost login, is
        // thrown on.
        if (FILE_IS_OF_NO_USE.has(codeOf(error))) return undefined
        throw error
      })
    if (!file) return read
    // A file that names no version is let through. One that names '4' while '3' is shown is
    // refused, or its path would go with the pictures of another version.
    if (file.version && file.version !== artifact.runtimeVersion) throw new ArtifactFailure('presentationUpdated')
    const { path } = file
    // An unmodified file still matches the stored pictures, so it merely adds its path to them.
    // After a change outside, the file itself is drawn further down, and a failure there is
    // thrown, not hidden behind the old pictures.
    if (!file.externallyModified) {
      return { ...read, path, ...(read.presentation && { presentation: { ...read.presentation, path } }) }
    }
    return {
      path,
      fileName: file.fileName,
      mimeType: file.mediaType,
      size: file.size,
      isBinary: true,
      editable: false,
      openable: true,
      truncated: false,
      presentation: await readLocalPresentationRecord(path, { workspaceRoot: workspace.path }),
    }
  }

  return {
    async list({ sessionId, limit, workspace }) {
      const conversationId = sessionId.trim()
      if (!conversationId) return []
      // A limit that is missing, 0 or NaN counts as 200, a negative one as 1, and 2.9 as 2.
      const wanted = Math.max(1, Math.trunc(limit || MAX_PAGE))
      const artifacts: ProductArtifact[] = []
      let beforeArtifactId: string | undefined
      do {
        // Each page asks for what is still wanted, at most 200: for 450 that is 200, 200 and 50.
        const page = await client.listArtifacts(conversationId, {
          limit: Math.min(MAX_PAGE, wanted - artifacts.length),
          ...(beforeArtifactId && { beforeArtifactId }),
        })
        artifacts.push(...page.artifacts)
        // Without an id to go on from the loop ends, even if more is promised; asking again would
        // bring the first page once more.
        beforeArtifactId = page.has_more ? page.next_before_artifact_id : undefined
      } while (beforeArtifactId && artifacts.length < wanted)
      return artifacts.map((artifact) => previewArtifactFromRuntimeArtifact(artifact, workspace))
    },

    async get({ artifactId, sessionId, workspace }) {
      const [id, conversationId] = [artifactId.trim(), sessionId.trim()]
      // A blank id gives null, while an artifact of another conversation is an error.
      if (!id || !conversationId) return null
      const { artifact } = await client.getArtifact(id)
      if (artifact.conversation_id !== conversationId) throw new ArtifactFailure('otherConversation')
      return previewArtifactFromRuntimeArtifact(artifact, workspace)
    },

    getCapabilities({ artifact }) {
      const isThere = artifact.availability !== 'missing'
      // Opening needs the artifact to be there. Sharing needs both an artifact that allows it and
      // a `sharing` that offers it now.
      return {
        ...NO_ARTIFACT_CAPABILITIES,
        canShare: canShareRuntimeArtifact(artifact) && (sharing?.isOffered() ?? false),
        canOpenInFileManager: isThere,
        canOpenWith: isThere,
      }
    },

    async read({ artifact: shown, workspace }) {
      // Has to come first, since everything after it uses the fresh artifact and not the one that
      // was passed in.
      const artifact = await reload(client, shown, workspace)
      if (artifact.semanticKind === 'presentation') return readPresentation({ artifact, workspace })
      return { ...(await reader.read(artifact)), truncated: false, editable: false, openable: true }
    },

    ...(sharing && {
      getShareState: sharing.getShareState,
      share: sharing.share,
      revokeShare: sharing.revokeShare,
    }),

    async materialize({ artifact }) {
      const { path } = await client.materializeArtifact(requireArtifactConversationId(artifact), artifact.id)
      return path
    },

    async download({ artifact, destinationDir }) {
      // Checked before the client is called, so nothing is exported without a folder.
      if (!destinationDir) throw new ArtifactFailure('noExportFolder')
      const conversationId = requireArtifactConversationId(artifact)
      const { exportedPath } = await client.exportArtifact(conversationId, artifact.id, destinationDir)
      return exportedPath
    },

    listOpenMethods: async ({ artifact }) =>
      client.listArtifactOpenMethods(requireArtifactConversationId(artifact), artifact.id),

    async openWithMethod({ artifact, method }) {
      await client.openArtifact(requireArtifactConversationId(artifact), artifact.id, method)
    },

    async openInFileManager({ artifact }) {
      await client.revealArtifact(requireArtifactConversationId(artifact), artifact.id)
    },
  } satisfies ArtifactRepository
}

/** The file is gone or can't be made. Whatever was read of the presentation still shows. */
const FILE_IS_OF_NO_USE: ReadonlySet<unknown> = new Set([
  'ARTIFACT_WORKSPACE_FILE_MISSING',
  'ARTIFACT_WORKSPACE_UNAVAILABLE',
  'ARTIFACT_PRESENTATION_MANIFEST_INVALID',
])

/** The artifact as it is now, provided that it still is the version that is shown. */
async function reload(
  client: ArtifactClient,
  shown: PreviewArtifact,
  workspace: ArtifactRequest['workspace'],
): Promise<PreviewArtifact> {
  const { artifact } = await client.getArtifact(shown.id)
  // An artifact shown without a version skips this test and is taken in its current one. The
  // version goes before the conversation, so when both differ the caller learns of the version.
  if (shown.runtimeVersion && artifact.current_version !== shown.runtimeVersion) {
    throw new ArtifactFailure('versionChanged')
  }
  if (artifact.conversation_id !== shown.sessionId) throw new ArtifactFailure('otherConversation')
  return previewArtifactFromRuntimeArtifact(artifact, workspace)
}
