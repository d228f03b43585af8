/*
 * Brings a copy that the shell has prepared to the cloud and turns the answer into the state of
 * its share. The shell holds the copy under a handle, and the page passes it on part by part into
 * a session, which is then committed. Sizes and hashes are compared at each part, so parts of
 * different copies can't end up in one publication. Nothing is remembered here between calls: what
 * was uploaded earlier is known only from the session that the service returns.
 */
import type { ArtifactPublicationDescriptor, ArtifactPublicationSource } from '@quillstead/types/artifacts'
import type { ArtifactFileCommands } from '../../agent-runtime/port/artifact-files.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { isNetworkError } from '../../shell/diagnostics/ui-error.ts'
import { ApiError, type HttpClient, httpClient } from '../../shell/http/http-client.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { ArtifactRequest } from '../model/artifact-repository.ts'
import {
  type ArtifactShareState,
  canShareRuntimeArtifact,
  type PreviewArtifact,
  requireArtifactConversationId,
} from '../model/preview-artifact.ts'
import { type ShareRecord, shareStateFromShareRecord } from './share-state.ts'

/** The shell reads no more at once. */
export const DEVICE_PUBLICATION_MAX_PART_BYTES = 8 * 1024 * 1024

/** Whom the page asks for the copy: it owns no byte of it. */
export type PublicationDevice = Pick<
  ArtifactFileCommands,
  | 'getArtifactPublicationSource'
  | 'prepareArtifactPublication'
  | 'readArtifactPublicationPart'
  | 'releaseArtifactPublication'
>

export interface PublicationServices {
  device: PublicationDevice
  api?: DeviceArtifactPublicationApi
}

/** Publishes the current version of a note or a presentation. An upload that broke off is taken up again. */
export async function publishDeviceArtifact(
  { artifact, workspace }: ArtifactRequest,
  { device, api = deviceArtifactPublicationApi }: PublicationServices,
): Promise<ArtifactShareState> {
  // These checks come before anything is prepared, so a refusal leaves nothing to release.
  if (!canShareRuntimeArtifact(artifact)) throw new ArtifactFailure('shareKind')
  const versionId = artifact.origin?.eventId
  if (!versionId) throw new ArtifactFailure('shareVersion')
  const conversationId = requireArtifactConversationId(artifact)
  // Stays outside the try: if preparing fails, there is no handle to give back.
  const bundle = await device.prepareArtifactPublication(conversationId, artifact.id, versionId)
  try {
    const session = await withPublicationRetry(() => api.createSession(bundle, workspace.id))
    // A completed state skips both upload and commit.
    const state = session.completed_state ?? (await upload(bundle, session, { device, api }))
    const share = shareOf(state, bundle.source)
    // The copy can be published and still have no share, in which case there is no link to return.
    if (!share) throw new ArtifactFailure('sharePublishedOnly')
    return share
  } finally {
    // Runs after success and failure alike. Its own error is only logged, as it would otherwise
    // replace the result or the error of the publication. The session in the cloud isn't ended
    // here, so a later call can still find its parts.
    await device.releaseArtifactPublication(bundle.handle).catch((error: unknown) => {
      getLogger('DeviceArtifactPublication').warn('Artifact publication staging cleanup was deferred', { error })
    })
  }
}

/** Null when the artifact isn't shared. */
export async function getDeviceArtifactShareState(
  artifact: PreviewArtifact,
  { device, api = deviceArtifactPublicationApi }: PublicationServices,
): Promise<ArtifactShareState | null> {
  // Where publishing throws, asking for the state just answers that there is no share.
  if (!canShareRuntimeArtifact(artifact)) return null
  const source = await device.getArtifactPublicationSource(requireArtifactConversationId(artifact), artifact.id)
  return shareOf(await api.getState(source), source)
}

/** Three tries, one right after the other, as long as the service can't be reached or is out of order. */
export async function withPublicationRetry<Reply>(call: () => Promise<Reply>): Promise<Reply> {
  // Ends only by returning or throwing. If the service answers 503 each time, the calls run with
  // 2, 1 and 0 tries left, and the third error reaches the caller. What is called may thus run
  // more than once.
  for (let triesLeft = 2; ; triesLeft -= 1) {
    try {
      return await call()
    } catch (error) {
      const mayPass =
        isNetworkError(error) || (error instanceof ApiError && (error.status === 0 || error.status >= 500))
      if (!mayPass || triesLeft === 0) throw error
    }
  }
}

export type DeviceArtifactPublicationApi = ReturnType<typeof createDeviceArtifactPublicationApi>

function createDeviceArtifactPublicationApi(client: HttpClient = httpClient) {
  const ofArtifact = ({ artifact_id }: ArtifactPublicationSource) =>
    `/v1/device-artifacts/${encodeURIComponent(artifact_id)}/publication`
  const ofSession = (id: string) => `/v1/device-artifact-publication-sessions/${encodeURIComponent(id)}`

  return {
    getState: (source: ArtifactPublicationSource) =>
      dataOf<PublicationState>(client.post(`${ofArtifact(source)}/state`, source)),

    createSession(bundle: ArtifactPublicationDescriptor, workspaceId: string | null) {
      const { source, bundleSizeBytes, bundleSha256, idempotencyKey } = bundle
      const body = {
        source,
        workspace_id: workspaceId,
        bundle_size_bytes: bundleSizeBytes,
        bundle_sha256: bundleSha256,
      }
      // The key belongs to the bundle and isn't made anew for each call, so that repeated tries
      // name the same request.
      const options = { headers: { 'Idempotency-Key': idempotencyKey }, timeout: 30_000 }
      return dataOf<PublicationSession>(client.post(`${ofArtifact(source)}/sessions`, body, options))
    },

    // The hash is the one the shell gave for these bytes, passed on unchanged, so the receipt can
    // be compared with it.
    uploadPart(sessionId: string, partNumber: number, bytes: Uint8Array, sha256: string) {
      const headers = { 'Content-Type': 'application/octet-stream', 'X-Content-SHA256': sha256 }
      const upload = { method: 'PUT', body: bytes as BufferSource, headers, timeout: 120_000 }
      return dataOf<PartReceipt>(client.request(`${ofSession(sessionId)}/parts/${partNumber}`, upload))
    },

    commit: (sessionId: string) =>
      dataOf<PublicationState>(client.post(`${ofSession(sessionId)}/commit`, {}, { timeout: 120_000 })),

    abort: (sessionId: string) => client.delete(ofSession(sessionId)),
  }
}

/**
 * Only unwraps the reply; its shape is assumed. What matters of it is checked in upload and
 * shareOf.
 */
async function dataOf<Data>(reply: Promise<unknown>): Promise<Data> {
  return ((await reply) as { data: Data }).data
}

export const deviceArtifactPublicationApi = createDeviceArtifactPublicationApi()

interface PublicationSession {
  session_id: string
  part_size_bytes: number
  /**
   * Missing when nothing has been uploaded yet.
   */
  uploaded_parts?: readonly PartReceipt[]
  /** The same copy was published before. */
  completed_state?: PublicationState | null
}

interface PartReceipt {
  /**
   * Counts from 1.
   */
  part_number: number
  size_bytes: number
  sha256: string
}

interface PublicationState {
  source_artifact_id: string
  share?: ShareRecord | null
}

/** Each part is read from the shell, also what the cloud has already: only so it is known to be the same. */
async function upload(
  { handle, bundleSizeBytes }: ArtifactPublicationDescriptor,
  session: PublicationSession,
  { device, api }: Required<PublicationServices>,
): Promise<PublicationState> {
  const { session_id, part_size_bytes: partSize, uploaded_parts = [] } = session
  // The service chooses the size. Zero would keep the loop below from ever moving on, a fraction
  // would give broken offsets, and more than the maximum couldn't be read from the shell.
  const isReadable = Number.isInteger(partSize) && partSize >= 1 && partSize <= DEVICE_PUBLICATION_MAX_PART_BYTES
  if (!isReadable) throw new Error('Artifact publication part size is invalid')
  const uploaded = new Map(uploaded_parts.map((part) => [part.part_number, part]))
  // Two parts with the same number fall together in the map, which then is smaller than the list.
  if (uploaded.size !== uploaded_parts.length) throw new Error('Duplicate uploaded publication part')

  // A bundle of 20 MiB in parts of 8 MiB is read at 0, 8 and 16 MiB, with lengths of 8, 8 and 4,
  // as parts 1 to 3. An empty bundle goes straight to the commit.
  for (let offset = 0, number = 1; offset < bundleSizeBytes; offset += partSize, number += 1) {
    const length = Math.min(partSize, bundleSizeBytes - offset)
    const { bytes, sha256 } = await device.readArtifactPublicationPart(handle, offset, length)
    // The offset moves on by a full part whatever was read, so a short read would leave a gap.
    if (bytes.length !== length) throw new Error('Artifact publication part length mismatch')
    const expected = { part_number: number, size_bytes: length, sha256 }
    const known = uploaded.get(number)
    if (known) {
      if (!isSamePart(known, expected)) throw new Error('Artifact publication resumed part mismatch')
      // Struck off once it matches, so that what remains after the loop belongs to no part of this
      // bundle.
      uploaded.delete(number)
      continue
    }
    const receipt = await withPublicationRetry(() => api.uploadPart(session_id, number, bytes, sha256))
    if (!isSamePart(receipt, expected)) throw new Error('Artifact publication uploaded part mismatch')
  }
  // Such as a part 4 where the bundle has only three.
  if (uploaded.size > 0) throw new Error('Artifact publication contains unexpected uploaded parts')
  return withPublicationRetry(() => api.commit(session_id))
}

/**
 * Compares just these three fields, so a receipt may carry more. Hashes must agree in upper and
 * lower case, too.
 */
function isSamePart(part: PartReceipt, expected: PartReceipt): boolean {
  return (
    part.part_number === expected.part_number &&
    part.size_bytes === expected.size_bytes &&
    part.sha256 === expected.sha256
  )
}

function shareOf(state: PublicationState, { artifact_id }: ArtifactPublicationSource): ArtifactShareState | null {
  // Checked before the share is looked at, so the link of one artifact never passes for that of
  // another.
  if (state.source_artifact_id !== artifact_id) throw new Error('Artifact publication authority mismatch')
  return state.share ? shareStateFromDevicePublication(state.share) : null
}

export function shareStateFromDevicePublication(share: ShareRecord): ArtifactShareState {
  // The status comes last and so overrides whatever the record's conversion has set.
  return { ...shareStateFromShareRecord(share, { cacheSource: 'backend_runtime_publication' }), cacheStatus: 'fresh' }
}
