/*
 * Puts a copy of a local artifact file on the web and answers with the state of its link. The file
 * is inspected, turned into a self-contained copy where its type allows, uploaded in numbered
 * parts to a publish session, inspected again and then committed. The committed copy's id then
 * goes either into the state of a link that is still live or into a request for a new one. The
 * requests whose replies are used unwrap them in the same way, so a refusal by the service ends
 * the whole run as an exception.
 */
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { inspectLocalFile, readLocalFileChunk } from '../../shell/bridge/local-files.ts'
import { type HttpClient, httpClient } from '../../shell/http/http-client.ts'
import { ArtifactFailure, type ArtifactFailureName } from '../model/artifact-failure.ts'
import { fileNameOfPath } from '../model/artifact-paths.ts'
import type { ArtifactRequest, ArtifactShareContents, ArtifactShareRequest } from '../model/artifact-repository.ts'
import type { ArtifactShareState, PreviewArtifact } from '../model/preview-artifact.ts'
import { makeWholeCopy } from './whole-copy.ts'
import { SHARE_CACHE_TTL_SECONDS, type ShareRecord, shareStateFromShareRecord } from './share-state.ts'

/**
 * Used when the session reply names no positive part size.
 */
const DEFAULT_PART_BYTES = 8 * 1024 * 1024

/** Uploads a file of this computer. Where it has a link already, that shows the new copy from then on. */
export async function publishLocalArtifact(
  { artifact, workspace, options, existingShare }: ArtifactShareRequest,
  client: HttpClient = httpClient,
): Promise<ArtifactShareState> {
  if (artifact.backing !== 'local') throw new ArtifactFailure('shareNotLocal')
  const path = pathOf(artifact)
  const place = { workspaceRoot: workspace.path }
  // The state before the first byte is read, kept to compare with a second look after the upload.
  const file = requireCommandResult(await inspectLocalFile(path, place))
  // A missing list becomes an empty one on purpose: leaving it undefined would lift the limit on
  // which neighbouring files may be written into the copy.
  const { bytes } = await makeWholeCopy(
    { path, mediaType: publishMediaType(artifact), workspaceRoot: workspace.path },
    options.brought ?? [],
  )
  // The size announced to the service has to be that of what is sent: the rewritten copy if there
  // is one, otherwise the file on disk.
  const size = bytes?.length ?? file.size
  // A revoked link counts as none, so publishing again makes a new link and leaves the revoked one
  // alone.
  const liveShare = existingShare?.shareId && !existingShare.revokedAt ? existingShare : null

  const session = await createArtifactPublishSession(client, {
    artifact,
    workspaceId: workspace.id,
    path,
    size,
    liveShare,
  })
  // Parts come from memory when the copy was rewritten, otherwise straight from disk, so a large
  // unchanged file is never held here as a whole.
  await uploadArtifactPublishParts(client, session, size, async (offset, length) => {
    if (bytes) return bytes.subarray(offset, offset + length)
    const { base64Content } = requireCommandResult(await readLocalFileChunk(path, offset, length, place))
    return Uint8Array.fromBase64(base64Content)
  })
  // Parts of two versions would make a file that never was.
  const now = requireCommandResult(await inspectLocalFile(path, place))
  // Checked before the commit, so a file edited during the upload leaves an uncommitted session
  // and the live link keeps its copy.
  const isSame = now.size === file.size && now.modifiedMs === file.modifiedMs && now.fileIdentity === file.fileIdentity
  if (!isSame) throw new ArtifactFailure('shareFileChanged')
  const publishedArtifactId = await commitArtifactPublishSession(client, session.session_id)

  const share = liveShare
    ? renewed(liveShare, publishedArtifactId, options.expiresAt)
    : await createArtifactShareLink(client, publishedArtifactId, options.expiresAt)
  // The source fields describe the file on disk, not the upload: a 2 KB page that grew to 50 KB
  // with its pictures is still recorded as 2 KB.
  return {
    ...share,
    sourcePath: path,
    sourceFileIdentity: file.fileIdentity || null,
    sourceSizeBytes: file.size,
    sourceModifiedMs: file.modifiedMs,
  }
}

/** What lies beside the file and shows in it. */
export async function readShareContents({ artifact, workspace }: ArtifactRequest): Promise<ArtifactShareContents> {
  // No list of allowed files is passed here, so the answer names what could come along before the
  // user has agreed to it.
  const file = { path: pathOf(artifact), mediaType: publishMediaType(artifact), workspaceRoot: workspace.path }
  return (await makeWholeCopy(file)).contents
}

export async function revokeArtifactShare(shareId: string, client: HttpClient = httpClient): Promise<void> {
  // A blank id sends no request, since the address would otherwise end at the collection itself.
  const id = shareId.trim()
  if (id) await client.delete(`/v1/artifact-shares/${encodeURIComponent(id)}`, { timeout: 30_000 })
}

/** By the name, where that says more than the file's own type. */
export function publishMediaType({ title, path, localPath, mimeType }: PreviewArtifact): string {
  // The first text that isn't blank wins, in the order title, path, local path; the later ones
  // aren't consulted even if the winner has no extension.
  const name = [title, path, localPath ?? ''].map((text) => text.trim().toLowerCase()).find((text) => text) ?? ''
  // A query or fragment after the extension is skipped: "report.html?v=2" gives "html".
  const extension = /\.([a-z0-9]+)(?:[?#].*)?$/.exec(name)?.[1] ?? ''
  // An extension outside the table falls back to the artifact's own type, and a blank type to
  // plain bytes.
  return MEDIA_TYPES.get(extension) ?? (mimeType.trim().toLowerCase() || 'application/octet-stream')
}

/**
 * The local path goes first, and one of only spaces counts as missing. With neither path there is
 * nothing to read, so it throws before any request.
 */
function pathOf({ localPath, path }: PreviewArtifact): string {
  const place = localPath?.trim() || path.trim()
  if (!place) throw new ArtifactFailure('shareNoPath')
  return place
}

/**
 * The values for HTML and Markdown must stay spelled as makeWholeCopy compares them, or such files
 * would go up without their pictures.
 */
const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['html', 'text/html'],
  ['htm', 'text/html'],
  ['css', 'text/css'],
  ['js', 'application/javascript'],
  ['mjs', 'application/javascript'],
  ['cjs', 'application/javascript'],
  ['json', 'application/json'],
  ['svg', 'image/svg+xml'],
  ['md', 'text/markdown'],
  ['markdown', 'text/markdown'],
  ['csv', 'text/csv'],
  ['tsv', 'text/tab-separated-values'],
])

interface PublishSession {
  session_id: string
  part_size_bytes?: number
}

interface PublishedFile {
  artifact: PreviewArtifact
  workspaceId: string
  path: string
  size: number
  liveShare: ArtifactShareState | null
}

/**
 * Opens the upload. For a live link the body names what is to be replaced: the published copy if
 * its id is known, otherwise the share. Empty optional fields are left out instead of being sent
 * blank.
 */
async function createArtifactPublishSession(client: HttpClient, file: PublishedFile): Promise<PublishSession> {
  const { artifact, workspaceId, path, size, liveShare } = file
  const { id, sessionId, source, backing, relativePath, origin, title } = artifact
  const body = {
    workspace_id: workspaceId,
    source_type: 'desktop_local_file',
    source_ref: {
      artifact_id: id,
      session_id: sessionId,
      workspace_id: artifact.workspaceId,
      source,
      backing,
      ...(relativePath && { relative_path: relativePath }),
      ...(origin && { origin }),
    },
    ...(liveShare &&
      (liveShare.publishedArtifactId
        ? { replace_published_artifact_id: liveShare.publishedArtifactId }
        : { replace_share_id: liveShare.shareId })),
    title: title.trim() || fileNameOfPath(path),
    mime_type: publishMediaType(artifact),
    size_bytes: size,
  }
  const reply = await client.post('/v1/artifact-publish-sessions', body, { timeout: 30_000 })
  return unwrapServiceEnvelope(reply, 'shareNoSession')
}

/**
 * Sends the parts one after another, numbered from 1. With parts of 8 MiB, a file of 20 MiB goes
 * as 8, 8 and 4. An empty file sends no part at all.
 */
async function uploadArtifactPublishParts(
  client: HttpClient,
  { session_id, part_size_bytes = 0 }: PublishSession,
  size: number,
  read: (offset: number, length: number) => Promise<Uint8Array<ArrayBuffer>>,
): Promise<void> {
  const partSize = part_size_bytes > 0 ? part_size_bytes : DEFAULT_PART_BYTES
  for (let offset = 0, number = 1; offset < size; number += 1) {
    const length = Math.min(partSize, size - offset)
    const body = await read(offset, length)
    // No bytes before the announced size is reached means the file got shorter. Without this the
    // offset would stand still and the loop would never end.
    if (body.length === 0) throw new ArtifactFailure('shareFileChanged')
    const headers = { 'Content-Type': 'application/octet-stream' }
    const part = `/v1/artifact-publish-sessions/${encodeURIComponent(session_id)}/parts/${number}`
    await client.request(part, { method: 'PUT', body, headers, timeout: 120_000 })
    // Moves on by what was really read, so after a short read the next part starts right behind it
    // and no bytes are skipped.
    offset += body.length
  }
}

async function commitArtifactPublishSession(client: HttpClient, sessionId: string): Promise<string> {
  const commit = `/v1/artifact-publish-sessions/${encodeURIComponent(sessionId)}/commit`
  const reply = await client.post(commit, {}, { timeout: 60_000 })
  return unwrapServiceEnvelope<{ published_artifact_id: string }>(reply, 'shareNotCommitted').published_artifact_id
}

async function createArtifactShareLink(
  client: HttpClient,
  publishedArtifactId: string,
  expiresAt: string | null,
): Promise<ArtifactShareState> {
  const shares = `/v1/published-artifacts/${encodeURIComponent(publishedArtifactId)}/shares`
  // The link is unlisted and without download; a null expiry is sent as such.
  const terms = { visibility: 'unlisted', allow_download: false, expires_at: expiresAt ?? null }
  const record = unwrapServiceEnvelope<ShareRecord>(
    await client.post(shares, terms, { timeout: 30_000 }),
    'shareNoLink',
  )
  return shareStateFromShareRecord(record, {
    cacheSource: 'backend_mutation',
    fallbackPublishedArtifactId: publishedArtifactId,
  })
}

/** The same link, which shows another copy now. */
function renewed(share: ArtifactShareState, publishedArtifactId: string, expiresAt: string | null): ArtifactShareState {
  // No request is made here: the session already named the link's copy as the one to replace. A
  // null expiry keeps the one the link had.
  const now = new Date().toISOString()
  return {
    ...share,
    publishedArtifactId,
    expiresAt: expiresAt ?? share.expiresAt ?? null,
    updatedAt: now,
    revokedAt: null,
    cacheFetchedAt: now,
    cacheTtlSeconds: SHARE_CACHE_TTL_SECONDS,
    cacheSource: 'backend_mutation',
  }
}

/**
 * Only a status from 200 to 299 together with data counts as success; a reply without a status is
 * a failure. The shape of the data is taken on trust from the type argument and isn't checked.
 */
function unwrapServiceEnvelope<Data>(reply: unknown, failure: ArtifactFailureName): Data {
  const { status = 0, message, data } = (reply ?? {}) as { status?: number; message?: string; data?: Data }
  if (status >= 200 && status <= 299 && data !== undefined && data !== null) return data
  // The service's own words go first; the named failure stands in when there are none.
  throw message ? new Error(message) : new ArtifactFailure(failure)
}
