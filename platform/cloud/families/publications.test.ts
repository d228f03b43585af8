/*
 * Plays through sharing as a client sees it: open an upload session, send the parts, commit, then
 * read the link without an account. `openSharing` starts a service for each test and gives it
 * `call` for what must succeed, `refusal` for what must fail and `read` for a reader with the
 * link. `bundleOf` builds the body of a device artifact, while the last test sends a plain file
 * over a different set of routes. The tests also cover what ends a link: expiry, revoking and a
 * service without an address for shares.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { signInByCode, startTestService, temporaryFolder, type Question } from '../service.fixture.ts'

const SHARES = 'https://share.test'
/**
 * 8 × 1024 × 1024. The first upload test expects the service to name the same size, and cuts its
 * bundle by it.
 */
const MAX_PART_BYTES = 8_388_608
const FILE = { 'content-type': 'application/octet-stream' }

interface ShareReply {
  share_id: string
  slug: string
  url: string
  revoked_at: string | null
}

/** As far as tests take the answers apart. */
interface Reply extends ShareReply {
  session_id: string
  part_size_bytes: number
  uploaded_parts: object[]
  completed_state?: { share: ShareReply }
  share: ShareReply
  published_artifact_id: string
  items: object[]
  preview_manifest: { pages: { url: string }[] }
}

/** Speaks as the page of whoever shares something. */
async function openSharing(shareOrigin?: string) {
  // Without `shareOrigin` the service has no address for links, which is the case the first test
  // needs.
  const service = await startTestService(temporaryFolder(), shareOrigin)
  const token = await signInByCode(service)
  return {
    ...service,
    /** Answers the data of a call that must succeed. */
    async call(route: string, question: Question = {}): Promise<Reply> {
      // `question` is spread after `token`, so a question that names its own token wins, even with
      // undefined: that is how tests ask without a login.
      const { status, json } = await service.ask(route, { token, ...question })
      // The route is part of the comparison so that a failure shows which call it was. Both the
      // HTTP status and the one inside the JSON have to be 200.
      expect([route, status, json]).toMatchObject([route, 200, { status: 200 }])
      return json.data as unknown as Reply
    },
    async refusal(route: string, question: Question = {}): Promise<unknown[]> {
      const { status, json } = await service.ask(route, { token, ...question })
      return [status, (json as unknown as { code: string }).code]
    },
    /** Anybody who has the link, without an account. */
    async read(address: string) {
      // Takes a bare path as well as a full address, because `SHARES` serves as base for the
      // former. Just the path is used; a query would be lost.
      const { pathname } = new URL(address, SHARES)
      const { statusCode, rawPayload, headers } = await service.app.inject({
        url: pathname,
        headers: { host: '127.0.0.1:8011' },
      })
      return { status: statusCode, bytes: rawPayload, mediaType: headers['content-type'] }
    },
  }
}

/** As the service itself shows it to pages. */
function contentOf({ slug }: Pick<ShareReply, 'slug'>): string {
  return `/api/v1/public/artifact-shares/${slug}/content`
}

function digest(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex')
}

/** As the shell writes it. */
function bundleOf(...contents: Buffer[]) {
  // The first content is the Markdown text, as index 0 is falsy; whatever follows counts as a PNG
  // picture. Lengths are written as strings.
  const references = contents.map(({ length }, index) => {
    return { media_type: index ? 'image/png' : 'text/markdown', byte_length: String(length) }
  })
  // The word 'private' is planted in the header so that a test can check that it doesn't show up
  // in what readers get.
  const header = Buffer.from(JSON.stringify({ artifact: { private: 'word' }, contents: references }))
  // Order in the bundle: six bytes of 'QSAP1\n', four bytes with the header's length, highest byte
  // first, the JSON header, then the contents end to end. The header's `byte_length` values tell
  // where one content stops and the next begins.
  const length = Buffer.alloc(4)
  length.writeUInt32BE(header.length)
  const bytes = Buffer.concat([Buffer.from('QSAP1\n'), length, header, ...contents])
  const source = { artifact_id: 'artifact', artifact_kind: 'note', title: 'Plan' }
  // Size and digest cover the whole bundle, header included. The same digest goes into the
  // idempotency key, so equal contents lead to an equal request for a session.
  const body = { source, workspace_id: null, bundle_size_bytes: bytes.length, bundle_sha256: digest(bytes) }
  return { bytes, session: { body, headers: { 'idempotency-key': `device:artifact:${digest(bytes)}` } } }
}

test('nothing is shared from an address that nobody else reaches', async () => {
  const { refusal } = await openSharing()
  for (const route of [
    'GET /v1/published-artifacts/none/shares',
    'POST /v1/device-artifacts/a/publication/sessions',
    'POST /v1/artifacts/a:publish',
    'DELETE /v1/artifact-shares/a',
  ]) {
    expect([route, ...(await refusal(route))]).toEqual([route, 422, 'not_available_here'])
  }
  // The refusal hangs on `onRequest`, before a body is read, so three million bytes get the same
  // answer as an empty request.
  const part = { headers: FILE, body: Buffer.alloc(3_000_000) }
  expect(await refusal('PUT /v1/artifact-publish-sessions/a/parts/1', part)).toEqual([422, 'not_available_here'])
  expect(await refusal('GET /v1/public/artifact-shares/a', { token: undefined })).toEqual([422, 'not_available_here'])
})

test('an artifact is uploaded in parts, taken up where it broke off, and seen by whoever has the link', async () => {
  const { call, refusal, read } = await openSharing(SHARES)
  // The picture alone fills one part. Together with header and text the bundle is a little longer,
  // which makes exactly two parts: a full one and a short one.
  const picture = Buffer.alloc(MAX_PART_BYTES, 'picture')
  const { bytes, session } = bundleOf(Buffer.from('# Plan'), picture)
  const create = () => call('POST /v1/device-artifacts/artifact/publication/sessions', session)
  const { session_id, part_size_bytes, uploaded_parts } = await create()
  expect([part_size_bytes, uploaded_parts]).toEqual([MAX_PART_BYTES, []])
  // The same body and idempotency key, sent to the address of another artifact than the one
  // `source` names, must be refused.
  const ofAnother = 'POST /v1/device-artifacts/another/publication/sessions'
  expect(await refusal(ofAnother, session)).toEqual([409, 'upload_damaged'])

  const parts = [bytes.subarray(0, MAX_PART_BYTES), bytes.subarray(MAX_PART_BYTES)]
  const route = (number: number) => `PUT /v1/device-artifact-publication-sessions/${session_id}/parts/${number}`
  // By default this gives a correct part. A test passes its own body or digest to spoil just one
  // of them.
  const part = (number: number, body = parts[number - 1]!, sha256 = digest(body)) => {
    return [route(number), { body, headers: { ...FILE, 'x-content-sha256': sha256 } }] as const
  }
  const receipt = { part_number: 1, size_bytes: MAX_PART_BYTES, sha256: digest(parts[0]!) }
  expect(await call(...part(1))).toEqual(receipt)
  // Asking again with the same key finds the same session and lists the part that has arrived, so
  // a client can go on with part 2.
  expect(await create()).toMatchObject({ session_id, uploaded_parts: [receipt] })
  const commit = `POST /v1/device-artifact-publication-sessions/${session_id}/commit`
  // Part 2 is still missing, so nothing may be published yet.
  expect(await refusal(commit)).toEqual([409, 'upload_damaged'])
  // The right bytes with the digest of the whole bundle instead of the part's own.
  expect(await refusal(...part(2, parts[1], digest(bytes)))).toEqual([409, 'upload_damaged'])
  // One byte is missing, but the digest is made from the shortened body and fits it. Comparing
  // digests alone would let this part pass.
  expect(await refusal(...part(2, parts[1]!.subarray(1)))).toEqual([409, 'upload_damaged'])
  await call(...part(2))

  const state = await call(commit, { body: {} })
  expect(state).toMatchObject({ source_artifact_id: 'artifact', share: { visibility: 'unlisted', revoked_at: null } })
  // A client that lost the answer may commit again and gets the same state. Opening the session
  // anew also tells it that the work is done.
  expect(await call(commit, { body: {} })).toEqual(state)
  expect((await create()).completed_state).toEqual(state)
  const { slug } = state.share
  expect(await read(contentOf(state.share))).toMatchObject({
    status: 200,
    mediaType: 'text/markdown',
    bytes: Buffer.from('# Plan'),
  })
  const about = await call(`GET /v1/public/artifact-shares/${slug}`, { token: undefined })
  // `equals` compares the eight megabytes at once; a failing matcher would try to print them.
  expect((await read(about.preview_manifest.pages[0]!.url)).bytes.equals(picture)).toBe(true)
  expect(JSON.stringify(about)).not.toContain('private')
})

test('a link stays the same from version to version, and ends when its owner wants it to', async () => {
  const { call, read, refusal, clock, store } = await openSharing(SHARES)
  // Publishes a text as a one-part bundle. If the service already has a finished state for the
  // same bundle, that state is the result and nothing is sent.
  const publish = async (text: string) => {
    const { bytes, session } = bundleOf(Buffer.from(text))
    const { session_id, completed_state } = await call(
      'POST /v1/device-artifacts/artifact/publication/sessions',
      session,
    )
    if (completed_state) return completed_state
    const sessions = `/v1/device-artifact-publication-sessions/${session_id}`
    const headers = { ...FILE, 'x-content-sha256': digest(bytes) }
    await call(`PUT ${sessions}/parts/1`, { body: bytes, headers })
    return call(`POST ${sessions}/commit`)
  }
  const first = await publish('one')
  const { share_id, url } = first.share
  const content = contentOf(first.share)
  // Another text makes another bundle, yet the artifact keeps its share: same id, same url, new
  // content.
  const second = await publish('two')
  expect(second.share).toMatchObject({ share_id, url })
  expect(String((await read(content)).bytes)).toBe('two')

  await call(`PATCH /v1/artifact-shares/${share_id}`, {
    body: { expires_at: new Date(clock.now + 1000).toISOString() },
  })
  // The clock moves exactly to `expires_at`, not past it, so the link must already be over at that
  // very moment.
  clock.now += 1000
  expect(await read(content)).toMatchObject({ status: 404 })
  // The text is the one published before, but its share has expired. Publishing must therefore
  // open a new share and not bring back the old one.
  const { share } = await publish('two')
  expect(share).not.toMatchObject({ share_id })

  const revoke = `DELETE /v1/artifact-shares/${share.share_id}`
  const revoked = await call(revoke)
  // Revoking twice is no error, and the second answer repeats the time of the first.
  expect(await call(revoke)).toMatchObject({ revoked_at: revoked.revoked_at })
  expect(await read(contentOf(share))).toMatchObject({ status: 404 })
  const source = { artifact_id: 'artifact', title: 'Plan' }
  expect(await call('POST /v1/device-artifacts/artifact/publication/state', { body: source })).toMatchObject({
    share: null,
  })
  // Parts are kept just until the commit; afterwards their rows must be gone.
  expect(store.get('SELECT count(*) AS parts FROM copy_parts')).toEqual({ parts: 0 })
  expect(await refusal(`PATCH /v1/artifact-shares/none`, { body: {} })).toEqual([404, 'share_over'])
})

test('a file of a folder replaces what its link has shown', async () => {
  const sharing = await openSharing(SHARES)
  const { call, read, refusal } = sharing
  const publish = async (parts: string[], replaced: object = {}) => {
    // Counts characters, which equals the bytes here because the texts are plain ASCII.
    const size_bytes = parts.join('').length
    const body = { title: 'Page.html', mime_type: 'text/html', size_bytes, ...replaced }
    const { session_id } = await call('POST /v1/artifact-publish-sessions', { body })
    const session = `/v1/artifact-publish-sessions/${session_id}`
    for (const [index, part] of parts.entries()) {
      // Part numbers start at 1, while `entries()` counts from 0.
      await call(`PUT ${session}/parts/${index + 1}`, { headers: FILE, body: Buffer.from(part) })
    }
    return call(`POST ${session}/commit`, { body: {} })
  }
  const { published_artifact_id: old } = await publish(['<p>', 'one'])
  const terms = { visibility: 'unlisted', allow_download: false, expires_at: null }
  const share = await call(`POST /v1/published-artifacts/${old}/shares`, { body: terms })
  expect(share).toMatchObject({ published_artifact_id: old, expires_at: null })
  expect(String((await read(contentOf(share))).bytes)).toBe('<p>one')

  // The new file names the old one as replaced, so the existing share moves over to it: the slug
  // still works and now shows the new text.
  const { published_artifact_id: renewed } = await publish(['<p>two'], { replace_published_artifact_id: old })
  expect(String((await read(contentOf(share))).bytes)).toBe('<p>two')
  const { items } = await call(`GET /v1/published-artifacts/${renewed}/shares`)
  expect(items).toMatchObject([{ share_id: share.share_id, published_artifact_id: renewed }])

  const download = `/api/v1/public/artifact-shares/${share.slug}/download`
  // Reading and downloading are separate permissions. The download stays 404 until the owner sets
  // `allow_download`.
  expect(await read(download)).toMatchObject({ status: 404 })
  await call(`PATCH /v1/artifact-shares/${share.share_id}`, { body: { allow_download: true } })
  expect(await read(download)).toMatchObject({ status: 200 })

  const stranger = await signInByCode(sharing, 'bea@example.com')
  const revoke = `DELETE /v1/artifact-shares/${share.share_id}`
  // Another account gets the same answer as for a share that doesn't exist, and so doesn't learn
  // that there is one.
  expect(await refusal(revoke, { token: stranger })).toEqual([404, 'share_over'])
  await call(revoke)
  const body = { title: 'Page.html', mime_type: 'text/html', size_bytes: 1, replace_share_id: share.share_id }
  // A revoked share can't be taken over by a new upload either; the session is refused before any
  // part is sent.
  expect(await refusal('POST /v1/artifact-publish-sessions', { body })).toEqual([404, 'share_over'])
})
