import { shallowRef } from 'vue'
import type { ArtifactFileCommands } from '../../agent-runtime/port/artifact-files.ts'
import { codeOf, memberOf, statusOf } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { ArtifactRepository, ArtifactRequest } from '../model/artifact-repository.ts'
import { isDeliveredDeck, requireArtifactConversationId } from '../model/preview-artifact.ts'
import { type ArtifactShareService, artifactShareService } from './artifact-share-service.ts'
import { getDeviceArtifactShareState, type PublicationDevice, publishDeviceArtifact } from './device-publication.ts'
import { publishLocalArtifact, readShareContents, revokeArtifactShare } from './local-publication.ts'
import { createLocalShares } from './local-shares.ts'

/** How files get onto the web, and whether they can. */
export interface ArtifactSharing
  extends
    Required<Pick<ArtifactRepository, 'getShareState' | 'share' | 'revokeShare'>>,
    Pick<ArtifactRepository, 'getShareContents'> {
  /** Becomes true once the cloud has said that it shares; whoever draws by it is drawn again then. */
  isOffered(): boolean
}

export interface ArtifactSharingOptions {
  device: PublicationDevice & Pick<ArtifactFileCommands, 'materializeArtifact'>
  /** Who is signed in. */
  userId(): string
  storage: Pick<Storage, 'getItem' | 'setItem'>
  service?: Pick<ArtifactShareService, 'listShares' | 'revokeShare'>
}

export function createArtifactSharing(options: ArtifactSharingOptions): Record<'runtime' | 'local', ArtifactSharing> {
  const { device, service = artifactShareService } = options
  const shares = createLocalShares(options)
  const isAvailable = shallowRef(false)
  let asked = false

  /** A link that opens on this computer alone is of no use, so a service of its own refuses all of this. */
  async function ask(): Promise<void> {
    asked = true
    try {
      await service.listShares('none')
      isAvailable.value = true
    } catch (error) {
      if (memberOf(memberOf(error, 'data'), 'code') === 'not_available_here') return
      // Whoever can't find this copy has looked for it. All else may pass.
      isAvailable.value = statusOf(error) === 404
      asked = isAvailable.value
    }
  }

  function isOffered(): boolean {
    if (!asked) void ask()
    return isAvailable.value
  }

  const local: ArtifactSharing = {
    isOffered,
    getShareState: async ({ artifact }) => shares.get(artifact),
    getShareContents: readShareContents,
    async share(request) {
      const share = await publishLocalArtifact(request)
      shares.keep(request.artifact, share)
      return share
    },
    async revokeShare({ shareId, artifact }) {
      try {
        await revokeArtifactShare(shareId)
      } catch (error) {
        // Such a link is over already, and would else be shown for ever.
        if (statusOf(error) !== 404) throw error
      }
      shares.forget(artifact)
    },
  }

  /** The same link, whether its card or a link in an answer has opened the deck. */
  async function fileOf<Request extends ArtifactRequest>(request: Request): Promise<Request> {
    const { artifact } = request
    const { path } = await device.materializeArtifact(requireArtifactConversationId(artifact), artifact.id)
    return { ...request, artifact: { ...artifact, source: 'local', backing: 'local', path, localPath: path } }
  }

  return {
    local,
    runtime: {
      isOffered,
      async getShareState(request) {
        if (isDeliveredDeck(request.artifact)) return local.getShareState(await fileOf(request))
        return getDeviceArtifactShareState(request.artifact, { device })
      },
      async share(request) {
        if (isDeliveredDeck(request.artifact)) return local.share(await fileOf(request))
        try {
          return await publishDeviceArtifact(request, { device })
        } catch (error) {
          throw inWordsOfThePage(error)
        }
      },
      async revokeShare(request) {
        if (isDeliveredDeck(request.artifact)) await local.revokeShare(await fileOf(request))
        else await service.revokeShare(request.shareId)
      },
    },
  }
}

/** The shell has only codes for what keeps it from making a copy. */
function inWordsOfThePage(error: unknown): unknown {
  const code = codeOf(error)
  if (!code?.startsWith('ARTIFACT_PUBLICATION_')) return error
  if (code === 'ARTIFACT_PUBLICATION_VERSION_CHANGED') return new ArtifactFailure('versionChanged', { cause: error })
  const text = code === 'ARTIFACT_PUBLICATION_INVALID_SOURCE' ? 'shareUnsupported' : 'shareFailed'
  return new Error(translate(`desktop.shared.artifacts.preview.${text}`), { cause: error })
}
