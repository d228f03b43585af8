import type { ConversationEntryArtifact } from '../domain/entry.ts'
import { withoutImages } from './image-stripping.ts'

/** The agent often shows a picture twice: as an artifact, and in its text. And one picture can be several artifacts. */

type Artifacts = readonly ConversationEntryArtifact[]

export function isImageArtifact({ mediaType, source, name }: ConversationEntryArtifact): boolean {
  if (mediaType.toLowerCase().startsWith('image/')) return true
  return /\.(?:png|jpe?g|gif|webp|bmp|svg|tiff?|heic|heif)(?:[?#].*)?$/i.test(source?.trim() || name.trim())
}

/** Where the picture lies; an empty text for anything else than a picture. */
export function imageArtifactSource(artifact: ConversationEntryArtifact): string {
  if (!isImageArtifact(artifact)) return ''
  const { source, links } = artifact
  return source?.trim() || links?.assets[0]?.trim() || links?.thumbnail?.trim() || ''
}

/** How good an artifact is to show its picture: best is a copy on this device of a picture from elsewhere. */
export function artifactImageScore(artifact: ConversationEntryArtifact): number {
  const isLocal = isLocalSource(imageArtifactSource(artifact))
  const isCopy = sourceKindOf(artifact) === 'materialized_remote_media'
  return (artifact.availability === 'available' ? 10 : 0) + (isLocal ? 20 : 0) + (isCopy ? 40 : 0)
}

/** Keeps one artifact of each picture, where the first of them stood. */
export function dedupeImageArtifacts(artifacts: Artifacts): Artifacts {
  const byId = new Map(artifacts.map((artifact) => [artifact.id, artifact]))
  const kept = new Map<string, ConversationEntryArtifact>()
  for (const artifact of byId.values()) {
    const key = isImageArtifact(artifact) ? `picture:${pictureKey(artifact)}` : `other:${artifact.id}`
    const best = kept.get(key)
    if (!best || artifactImageScore(artifact) > artifactImageScore(best)) kept.set(key, artifact)
  }
  return dropMirroredRemoteImages([...kept.values()])
}

/** Drops the generated pictures of a run when it has written each of them into the workspace, too. */
export function dropMirroredRemoteImages(artifacts: Artifacts): Artifacts {
  const candidates = artifacts.filter(
    (artifact) => artifact.runId && !artifact.canonicalIdentity?.trim() && isImageArtifact(artifact),
  )
  const dropped = new Set<ConversationEntryArtifact>()
  for (const ofRun of Map.groupBy(candidates, ({ runId }) => runId).values()) {
    const remote = ofRun.filter(isRemoteGenerated)
    if (remote.length === ofRun.filter(isWorkspaceCopy).length) for (const artifact of remote) dropped.add(artifact)
  }
  return dropped.size > 0 ? artifacts.filter((artifact) => !dropped.has(artifact)) : artifacts
}

/** Takes the pictures out of a message that its artifacts show already. Code keeps what it says. */
export function stripDuplicateArtifactImages(text: string, artifacts: Artifacts): string {
  const sources = dedupeImageArtifacts(artifacts).flatMap(writtenSourcesOf)
  if (sources.length === 0) return text
  return withoutImages(text, sources)
    .replaceAll(/(?<![ \t])[ \t]+\n/g, '\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim()
}

/** What the agent may call the picture. One that it has published has no address of its own. */
function writtenSourcesOf(artifact: ConversationEntryArtifact): string[] {
  const source = imageArtifactSource(artifact)
  if (source || !isImageArtifact(artifact)) return source ? [source] : []
  return [artifact.name, encodeURI(artifact.name)].flatMap((name) => [name, `./${name}`])
}

function pictureKey(artifact: ConversationEntryArtifact): string {
  return (
    artifact.canonicalIdentity?.trim() || normalizeSource(imageArtifactSource(artifact)) || `artifact:${artifact.id}`
  )
}

/** The same address with another fragment is the same picture. In a path of Windows "#" is a letter like any other. */
function normalizeSource(source: string): string {
  const url = /^[a-z]:[\\/]/i.test(source) ? null : URL.parse(source)
  if (!url) return source
  url.hash = ''
  return url.href
}

function isLocalSource(source: string): boolean {
  return source !== '' && !/^https?:\/\//i.test(source)
}

function isRemoteGenerated(artifact: ConversationEntryArtifact): boolean {
  const tool = artifact.provenance?.toolName?.trim().toLowerCase()
  return (
    sourceKindOf(artifact) === 'remote_media' && (tool === 'quillstead_image_generate' || tool === 'image_generate')
  )
}

function isWorkspaceCopy(artifact: ConversationEntryArtifact): boolean {
  return (
    sourceKindOf(artifact) === 'workspace_diff' &&
    artifact.availability === 'available' &&
    !/^https?:\/\//i.test(imageArtifactSource(artifact))
  )
}

function sourceKindOf({ provenance }: ConversationEntryArtifact): string | undefined {
  return provenance?.sourceKind?.trim().toLowerCase()
}
