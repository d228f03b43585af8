/*
 * Registers the routes for links. Owners list, create, change and revoke them with their login,
 * and each of these looks up the copy or share within the account first. Visitors need only the
 * slug: their routes go through open, which refuses a link that is no longer live, and send
 * streams the bytes. The first content of a copy is both what the link shows and what is
 * downloaded, and the others are its numbered pages.
 */
import { Readable } from 'node:stream'
import { Type } from '@fastify/type-provider-typebox'
import type { FastifyReply } from 'fastify'
import { OPEN, type CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import type { SharedContent } from './bundle.ts'
import type { Copies, Copy } from './copies.ts'
import type { Share, Shares } from './shares.ts'
import { accepted, encodeFileName, Refusal } from '../reply.ts'

export interface LinkDependencies {
  copies: Copies
  shares: Shares
  /** Where links lead to. */
  origin: string
}

/** The links by which others see what somebody shares. */
export function serveLinks(app: CloudApp, { copies, shares, origin }: LinkDependencies): void {
  app.get('/api/v1/published-artifacts/:id/shares', { schema: ONE }, async (request) => {
    const { accountId } = loginOf(request)
    const { id } = copies.find(accountId, request.params.id)
    // The copy is looked up first, so an unknown id is refused instead of giving an empty list.
    const items = shares.list(accountId, id).map((share) => describeShare(share, origin))
    return accepted({ items, next_cursor: null })
  })

  app.post('/api/v1/published-artifacts/:id/shares', { schema: { ...ONE, body: Terms } }, async (request) => {
    const { accountId } = loginOf(request)
    const copy = copies.find(accountId, request.params.id)
    // Before the end, parts may still be missing and the contents of a bundle are unknown, so
    // there would be nothing to show.
    if (!copy.isComplete) throw new Refusal('share_over')
    const terms = readTerms(request.body, { allowsDownload: false, expiresAt: null })
    return accepted(describeShare(shares.create(accountId, copy.id, terms), origin))
  })

  app.patch('/api/v1/artifact-shares/:id', { schema: { ...ONE, body: Terms } }, async (request) => {
    const share = shares.find(loginOf(request).accountId, request.params.id)
    // The share itself serves as the terms so far, so a request that names only one of them leaves
    // the other alone.
    return accepted(describeShare(shares.change(share, readTerms(request.body, share)), origin))
  })

  app.delete('/api/v1/artifact-shares/:id', { schema: ONE }, async (request) => {
    const share = shares.revoke(shares.find(loginOf(request).accountId, request.params.id))
    // This has to follow the revocation, since only live links hold a copy. If this was the last
    // one, the copy goes at once, while the answer still names it because the share was read
    // before.
    shares.removeUnseenCopies()
    return accepted(describeShare(share, origin))
  })

  // A visitor has no login, so the account comes from the share.
  function open(slug: string): { share: Share; copy: Copy; contents: SharedContent[] } {
    const share = shares.open(slug)
    const copy = copies.find(share.accountId, share.copyId)
    return { share, copy, contents: copy.contents ?? [] }
  }

  function send(reply: FastifyReply, copy: Copy, content: SharedContent | undefined) {
    // This also catches a page number beyond the last one.
    if (!content) throw new Refusal('share_over')
    return reply
      .type(content.mediaType)
      .header('content-length', content.length)
      .send(Readable.from(copies.read(copy, content)))
  }

  app.get(`${PUBLIC}/:slug`, { ...OPEN, schema: BY_LINK }, async ({ params: { slug } }) => {
    const { share, copy, contents } = open(slug)
    const address = `${PUBLIC}/${slug}`
    return accepted({
      slug,
      title: copy.title,
      expires_at: toText(share.expiresAt),
      preview_manifest: {
        media_type: contents[0]?.mediaType,
        content_url: `${address}/content`,
        download_url: share.allowsDownload ? `${address}/download` : null,
        pages: contents.slice(1).map(({ mediaType }, index) => {
          // The first content was cut off, so index 0 here is contents[1] and gets the address
          // pages/1, which is the number the page route looks up.
          return { media_type: mediaType, url: `${address}/pages/${index + 1}` }
        }),
      },
    })
  })

  app.get(`${PUBLIC}/:slug/content`, { ...OPEN, schema: BY_LINK }, async (request, reply) => {
    const { copy, contents } = open(request.params.slug)
    return send(reply, copy, contents[0])
  })

  app.get(`${PUBLIC}/:slug/pages/:number`, { ...OPEN, schema: PAGE }, async (request, reply) => {
    const { copy, contents } = open(request.params.slug)
    return send(reply, copy, contents[request.params.number])
  })

  app.get(`${PUBLIC}/:slug/download`, { ...OPEN, schema: BY_LINK }, async (request, reply) => {
    const { share, copy, contents } = open(request.params.slug)
    // Leaving out the address in the manifest isn't enough, since anybody can put it together from
    // the slug.
    if (!share.allowsDownload) throw new Refusal('share_over')
    reply.header('content-disposition', `attachment; filename*=UTF-8''${encodeFileName(copy.title)}`)
    return send(reply, copy, contents[0])
  })
}

/**
 * The uploads answer with this form too. The id of the copy is null once that has been removed.
 */
export function describeShare(share: Share, origin: string) {
  return {
    share_id: share.id,
    slug: share.slug,
    url: `${origin}/${share.slug}`,
    published_artifact_id: share.copyId,
    visibility: 'unlisted',
    allow_download: share.allowsDownload,
    expires_at: toText(share.expiresAt),
    revoked_at: toText(share.revokedAt),
    created_at: toText(share.createdAt),
    updated_at: toText(share.updatedAt),
  }
}

const PUBLIC = '/api/v1/public/artifact-shares'
const ONE = { params: Type.Object({ id: Type.String() }) }
const BY_LINK = { params: Type.Object({ slug: Type.String() }) }
/**
 * Number 0 would be the main content, which has its own address.
 */
const PAGE = { params: Type.Object({ slug: Type.String(), number: Type.Integer({ minimum: 1 }) }) }
const Terms = Type.Object({
  allow_download: Type.Optional(Type.Boolean()),
  expires_at: Type.Optional(Type.Union([Type.String(), Type.Null()])),
})

/** What isn't named stays as it was. */
function readTerms(
  { allow_download, expires_at }: { allow_download?: boolean; expires_at?: string | null },
  { allowsDownload, expiresAt }: Pick<Share, 'allowsDownload' | 'expiresAt'>,
) {
  // Three cases: a missing end keeps the old one, null takes it away, and text becomes
  // milliseconds, so 1970-01-01T00:01:00Z gives 60000.
  const asked = expires_at === undefined ? expiresAt : expires_at && Date.parse(expires_at)
  // This must come before the next line, where NaN would turn into null and a mistyped date into a
  // link without an end.
  if (Number.isNaN(asked)) throw new Refusal('incomplete_request')
  return { allowsDownload: allow_download ?? allowsDownload, expiresAt: asked || null }
}

function toText(time: number | null): string | null {
  return time === null ? null : new Date(time).toISOString()
}
