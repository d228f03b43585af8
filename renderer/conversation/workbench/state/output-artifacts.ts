import { fileNameOfPath } from '../../../artifacts/model/artifact-paths.ts'
import type { OutputArtifact } from '../../../workspace-files/output-file-tree.ts'
import type { ConversationArtifact, ConversationSnapshot } from '../../domain/snapshot.ts'
import type { useConversationWorkspaceArtifactAvailability } from './use-workspace-artifact-availability.ts'
import { isAddress } from './workspace-sources.ts'

type Availability = ReturnType<typeof useConversationWorkspaceArtifactAvailability>
type AvailabilityFor = Availability['availabilityFor']

/** What the conversation has produced, for the panel of files. What lies on the web isn't a file. */
export function outputArtifactsOf(
  artifacts: ConversationSnapshot['artifacts'],
  sessionId: string,
  { availabilityFor, placeOf }: Pick<Availability, 'availabilityFor' | 'placeOf'>,
): OutputArtifact[] {
  return [...artifacts.values()].flatMap((artifact) => {
    const { id, mediaType, updatedAt, source: written = '' } = artifact
    const isHeld = isRuntimeArtifact(artifact)
    if (!isHeld && (!written.trim() || isAddress(written))) return []
    const source = isHeld ? written : placeOf(written)
    const name = source === written ? artifact.name : fileNameOfPath(source)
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
