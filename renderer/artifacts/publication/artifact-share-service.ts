/*
 * Reaches the cloud in two ways: what the account does goes through the HTTP client, and what a
 * link shows goes through fetchPublicApi, which leaves credentials out. Ids and slugs are encoded
 * into paths first. A failed public request becomes an ApiError, while the description of a share
 * passes through withWholeAddresses before the caller gets it.
 */
import { memberOf } from '../../shell/diagnostics/thrown-values.ts'
import { buildApiUrl } from '../../shell/http/api-origin.ts'
import { ApiError, type HttpClient, httpClient } from '../../shell/http/http-client.ts'
import { webFetch } from '../../shell/http/web-fetch.ts'

const PUBLIC_SHARES = '/v1/public/artifact-shares'

/** What the cloud does with published copies and the links to them. Replies are unchecked. */
function createArtifactShareService(client: HttpClient = httpClient) {
  // Encoding keeps an id within one segment of the path: 'a/b' becomes 'a%2Fb'.
  const artifact = (id: string) => `/v1/artifacts/${encodeURIComponent(id)}`
  const share = (id: string) => `/v1/artifact-shares/${encodeURIComponent(id)}`
  const publicShare = (slug: string) => `${PUBLIC_SHARES}/${encodeURIComponent(slug)}`

  return {
    getRuntimeArtifactPublication: (artifactId: string) => client.get(`${artifact(artifactId)}/publication`),

    publishRuntimeArtifact(artifactId: string, body: { expected_artifact_version_id: string }) {
      // Made from artifact and version, so a repeated publish of the same version carries the same
      // key and another version a new one: 'a' and 'v2' give 'runtime-artifact:a:v2'.
      const key = `runtime-artifact:${artifactId}:${body.expected_artifact_version_id}`
      return client.post(`${artifact(artifactId)}:publish`, body, onceWithin(120_000, key))
    },

    // Here the caller picks the key, and must pass the same one again to repeat an export rather
    // than ask for another.
    createRuntimeNoteExport: (artifactId: string, body: object, idempotencyKey: string) =>
      client.post(`${artifact(artifactId)}/exports`, body, onceWithin(120_000, idempotencyKey)),

    getRuntimeNoteExport: (exportId: string) => client.get(`/v1/document-exports/${encodeURIComponent(exportId)}`),

    async getPublicShare(slug: string): Promise<unknown> {
      const response = await fetchPublicApi(publicShare(slug), { headers: { Accept: 'application/json' } })
      return withWholeAddresses(await response.json())
    },

    fetchPublicContent: (slug: string, headers?: HeadersInit) =>
      fetchPublicApi(`${publicShare(slug)}/content`, { headers }),
    fetchPublicDownload: (slug: string, headers?: HeadersInit) =>
      fetchPublicApi(`${publicShare(slug)}/download`, { headers }),

    listShares: (publishedArtifactId: string) =>
      client.get(`/v1/published-artifacts/${encodeURIComponent(publishedArtifactId)}/shares`),
    updateShare: (shareId: string, changes: object) => client.patch(share(shareId), changes),
    revokeShare: (shareId: string) => client.delete(share(shareId)),

    // Relative to the page's origin, whereas fetchPublicContent puts the same path through
    // buildApiUrl.
    publicContentUrl: (slug: string) => `/api${publicShare(slug)}/content`,
    publicDownloadUrl: (slug: string) => `/api${publicShare(slug)}/download`,
  }
}

export type ArtifactShareService = ReturnType<typeof createArtifactShareService>

export const artifactShareService = createArtifactShareService()

/** Asks as anybody who has the link: neither a cookie nor the token of the account goes along. */
export async function fetchPublicApi(path: string, init: RequestInit = {}): Promise<Response> {
  // Credentials come after the caller's options, so those can't switch cookies back on.
  const response = await webFetch(buildApiUrl(`/api${path}`), { ...init, credentials: 'omit' })
  if (response.ok) return response
  const { status, statusText } = response
  // A body that isn't JSON counts as undefined, so that its parse error doesn't take the place of
  // the failed status.
  const body: unknown = await response.json().catch(() => undefined)
  const detail = memberOf(body, 'detail')
  // In order of preference: with a message both in the detail and at the top, the one in the
  // detail wins. Empty texts and other types are passed over.
  const offered = [
    memberOf(detail, 'message'),
    memberOf(detail, 'error'),
    memberOf(body, 'message'),
    memberOf(body, 'error'),
  ]
  const message = offered.find((text): text is string => typeof text === 'string' && text !== '')
  throw new ApiError(message ?? `请求失败: ${status} ${statusText}`, status, body)
}

function onceWithin(timeout: number, idempotencyKey: string) {
  return { timeout, headers: { 'Idempotency-Key': idempotencyKey } }
}

/** The service names some addresses by their path alone, which in a page of ours would lead to the page's own origin. */
function withWholeAddresses(reply: unknown): unknown {
  // A reply without a manifest is handed back as it is. Otherwise the levels down to the manifest
  // are copied, and the reply itself stays unchanged.
  const data = memberOf(reply, 'data')
  const manifest = memberOf(data, 'preview_manifest') as Manifest | null | undefined
  if (!manifest) return reply
  const { pages } = manifest
  const preview_manifest = {
    ...manifest,
    ...('content_url' in manifest && { content_url: wholeAddress(manifest.content_url) }),
    ...('download_url' in manifest && { download_url: wholeAddress(manifest.download_url) }),
    ...(Array.isArray(pages) && { pages: pages.map((page) => ({ ...page, url: wholeAddress(page.url) })) }),
  }
  return { ...(reply as object), data: { ...(data as object), preview_manifest } }
}

interface Manifest {
  content_url?: unknown
  download_url?: unknown
  pages?: { url?: unknown }[]
}

/**
 * Completes only what starts with exactly one slash, such as '/v1/x'. Two slashes name a host of
 * their own, so that address stays as it is, as does a value that isn't text.
 */
function wholeAddress(address: unknown): unknown {
  return typeof address === 'string' && /^\/(?!\/)/.test(address) ? buildApiUrl(address) : address
}
