import type { OutputArtifact } from '../../../workspace-files/output-file-tree.ts'
import type { ConversationArtifact, ConversationSnapshot } from '../../domain/snapshot.ts'
import type { useConversationWorkspaceArtifactAvailability } from './use-workspace-artifact-availability.ts'
import { isAddress } from './workspace-sources.ts'

type AvailabilityFor = ReturnType<typeof useConversationWorkspaceArtifactAvailability>['availabilityFor']

/** What the conversation has produced, for the panel of files. What lies on the web isn't a file. */
export function outputArtifactsOf(
  artifacts: ConversationSnapshot['artifacts'],
  sessionId: string,
  availabilityFor: AvailabilityFor,
): OutputArtifact[] {
  return [...artifacts.values()].flatMap((artifact) => {
    const { id, name, mediaType, updatedAt, source = '' } = artifact
    const isHeld = isRuntimeArtifact(artifact)
    if (!isHeld && (!source.trim() || isAddress(source))) return []
    const availability = currentAvailability(artifact, availabilityFor)
    const backing = isHeld ? 'runtime' : 'local'
    return { id, name, source, backing, mediaType, availability, updatedAt, sessionId }
  })
}

/** Changes with every change of an artifact. */
export function artifactRevisionOf(
  artifacts: ConversationSnapshot['artifacts'],
  availabilityFor: AvailabilityFor,
): string {
  return [...artifacts.values()]
    .map((artifact) => [artifact.id, artifact.updatedAt, currentAvailability(artifact, availabilityFor)].join(':'))
    .toSorted()
    .join('|')
}

/** Held by the agent, and not a file in the user's folder. */
export function isRuntimeArtifact({ id, canonicalIdentity }: ConversationArtifact): boolean {
  return canonicalIdentity === `agent-runtime:${id}`
}

function currentAvailability(artifact: ConversationArtifact, availabilityFor: AvailabilityFor) {
  const { source, availability } = artifact
  return isRuntimeArtifact(artifact) ? availability : availabilityFor(source, availability)
}
