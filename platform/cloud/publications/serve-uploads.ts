/*
 * Registers the routes by which content arrives in parts and becomes a copy that can be shared. A
 * session is an incomplete copy under the copy's own id: it is opened, its parts are put, then it
 * is committed. Bundles announce a digest and a key, so they can be resumed, and their commit also
 * sees to the link. Files announce type and size, and their commit touches links only when they
 * replace another copy. Both kinds share the commit and the route for parts.
 */
import { Type } from '@fastify/type-provider-typebox'
import type { FastifyRequest } from 'fastify'
import type { CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import { MAX_PART_BYTES, type Copies, type Copy, type CopyPart } from './copies.ts'
import type { Shares } from './shares.ts'
import { accepted, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import { describeShare } from './serve-links.ts'

export interface UploadDependencies {
  store: Store
  copies: Copies
  shares: Shares
  /** Where links lead to. */
  origin: string
}

/** How copies of what people share come here: artifacts of an agent as a bundle of the shell's, files as they are. */
export function serveUploads(app: CloudApp, { store, copies, shares, origin }: UploadDependencies): void {
  // The share is null when no live link shows the artifact, so one that was never published gets
  // an answer too.
  function describeArtifact(accountId: string, artifactId: string) {
    const share = shares.liveOfArtifact(accountId, artifactId)
    return { source_artifact_id: artifactId, share: share && describeShare(share, origin) }
  }

  /** Whoever asks again gets the same answer. */
  async function commit(request: FastifyRequest, id: string): Promise<Copy> {
    const { accountId } = loginOf(request)
    const copy = copies.find(accountId, id)
    if (copy.isComplete) return copy
    // This stays outside the transaction because it waits while it hashes. Another commit of the
    // same copy can finish meanwhile.
    const contents = await copies.check(copy)
    store.transaction(() => {
      // Looks again after the wait: a second commit must not move links twice, and a copy that has
      // been removed is refused.
      if (copies.find(accountId, id).isComplete) return
      copies.complete(copy, contents)
      // Links stay the same from version to version.
      const replaced = copy.artifactId
        ? shares.liveOfArtifact(accountId, copy.artifactId)?.copyId
        : copy.replaces && linkedCopy(accountId, copy.replaces)
      if (replaced) {
        // The links must move first. Removing the old copy sets their copy_id to NULL, and then
        // there would be nothing left to find them by.
        shares.lead(replaced, id)
        copies.remove(replaced)
      } else if (copy.artifactId) {
        // The first version of an artifact gets its link here. A file that replaces nothing gets
        // none, so the page has to ask for one.
        shares.create(accountId, id, { allowsDownload: false, expiresAt: null })
      }
    })
    // This was read before the end, so its isComplete is still false. The callers use only its
    // ids.
    return copy
  }

  /** A page that replaces a copy goes on showing its link, which has to open something. */
  function linkedCopy(accountId: string, copyId: string | null): string {
    // Null comes from a share whose copy has been removed. The lookup by account keeps people from
    // replacing a copy of somebody else.
    if (copyId === null || !shares.liveOf(copies.find(accountId, copyId).id)) throw new Refusal('share_over')
    return copyId
  }

  app.addContentTypeParser('application/octet-stream', { parseAs: 'buffer' }, (_request, body, done) => {
    done(null, body)
  })

  app.post('/api/v1/device-artifacts/:id/publication/state', { schema: { ...ONE, body: Source } }, async (request) => {
    return accepted(describeArtifact(loginOf(request).accountId, request.params.id))
  })

  app.post(
    '/api/v1/device-artifacts/:id/publication/sessions',
    { schema: { ...ONE, headers: UploadKey, body: Bundle } },
    async (request) => {
      const { accountId } = loginOf(request)
      const { source, bundle_size_bytes: size, bundle_sha256: sha256 } = request.body
      const uploadKey = request.headers['idempotency-key']
      const artifactId = request.params.id
      // Sweeping comes before the lookup, so a key can't lead to an old session that is about to
      // be deleted.
      shares.removeUnseenCopies()
      // The same key leads back to the same session, and the parts listed in the answer needn't be
      // sent again.
      const copy =
        copies.findByUploadKey(accountId, uploadKey) ??
        copies.begin(accountId, { ...NEW_COPY, title: source.title, size, sha256, artifactId, uploadKey })
      // A key that was used for another artifact or other bytes must not continue that upload.
      if (copy.artifactId !== artifactId || copy.sha256 !== sha256) throw new Refusal('upload_damaged')
      return accepted({
        session_id: copy.id,
        part_size_bytes: MAX_PART_BYTES,
        uploaded_parts: copies.parts(copy).map(describePart),
        ...(copy.isComplete && { completed_state: describeArtifact(accountId, artifactId) }),
      })
    },
  )

  app.post('/api/v1/device-artifact-publication-sessions/:id/commit', { schema: ONE }, async (request) => {
    const { artifactId } = await commit(request, request.params.id)
    return accepted(describeArtifact(loginOf(request).accountId, artifactId ?? ''))
  })

  app.delete('/api/v1/device-artifact-publication-sessions/:id', { schema: ONE }, async (request) => {
    const copy = copies.find(loginOf(request).accountId, request.params.id)
    // Giving up a session removes only what is unfinished. After a commit the copy stays and the
    // answer is the same.
    if (!copy.isComplete) copies.remove(copy.id)
    return accepted(null)
  })

  app.post('/api/v1/artifact-publish-sessions', { schema: { body: LocalFile } }, async (request) => {
    const { accountId } = loginOf(request)
    const { title, size_bytes: size, mime_type: mediaType, replace_share_id: shareId } = request.body
    // A copy that is named directly wins over a share. The default applies only when the first is
    // missing, and without either the file replaces nothing.
    const { replace_published_artifact_id: copyId = shareId && shares.find(accountId, shareId).copyId } = request.body
    shares.removeUnseenCopies()
    const replaces = copyId === undefined ? null : linkedCopy(accountId, copyId)
    // A file is one piece from its first byte to its last, so its contents are known before any
    // part arrives.
    const contents = [{ mediaType, offset: 0, length: size }]
    const copy = copies.begin(accountId, { ...NEW_COPY, title, size, contents, replaces })
    return accepted({ session_id: copy.id, part_size_bytes: MAX_PART_BYTES })
  })

  app.post('/api/v1/artifact-publish-sessions/:id/commit', { schema: ONE }, async (request) => {
    const { id } = await commit(request, request.params.id)
    return accepted({ published_artifact_id: id })
  })

  for (const sessions of ['device-artifact-publication-sessions', 'artifact-publish-sessions']) {
    app.put(
      `/api/v1/${sessions}/:id/parts/:number`,
      { schema: { params: Part, headers: PartDigest }, bodyLimit: MAX_PART_BYTES },
      async (request) => {
        const { params, body, headers } = request
        // A body of another content type goes through another parser and isn't bytes.
        if (!(body instanceof Uint8Array)) throw new Refusal('incomplete_request')
        const copy = copies.find(loginOf(request).accountId, params.id)
        return accepted(describePart(copies.addPart(copy, params.number, body, headers['x-content-sha256'])))
      },
    )
  }
}

/**
 * Spread first, so that each kind of upload names only what it has.
 */
const NEW_COPY = { contents: null, replaces: null, artifactId: null, sha256: null, uploadKey: null }

const Text = Type.String({ maxLength: 10_000 })
const Id = Type.String({ maxLength: 100 })
/**
 * Lowercase only, because digests are compared as text with the hex that Node writes.
 */
const Digest = Type.String({ pattern: '^[0-9a-f]{64}$' })
const ONE = { params: Type.Object({ id: Id }) }
const Part = Type.Object({ id: Id, number: Type.Integer({ minimum: 1 }) })
const PartDigest = Type.Object({ 'x-content-sha256': Type.Optional(Digest) })
const UploadKey = Type.Object({ 'idempotency-key': Type.String({ minLength: 1, maxLength: 1000 }) })
const Source = Type.Object({ artifact_id: Id, title: Text })
/**
 * The largest bundle, 514 MiB, makes 65 parts: 64 of 8 MiB and one of 2 MiB.
 */
const Bundle = Type.Object({
  source: Source,
  bundle_size_bytes: Type.Integer({ minimum: 1, maximum: 514 * 1024 * 1024 }),
  bundle_sha256: Digest,
})
const LocalFile = Type.Object({
  title: Text,
  // The type is sent as a header later.
  mime_type: Type.String({ pattern: '^[ -~]{1,200}$' }),
  size_bytes: Type.Integer({ minimum: 0 }),
  replace_published_artifact_id: Type.Optional(Id),
  replace_share_id: Type.Optional(Id),
})

function describePart({ number, size, sha256 }: CopyPart) {
  return { part_number: number, size_bytes: size, sha256 }
}
