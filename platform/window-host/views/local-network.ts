import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { isPublicAddress } from '@quillstead/desktop-host-storage/public-addresses'
import { isSiteAddress } from '@quillstead/types/site-rules'
import type { DevtoolsSession } from '../devtools/session.ts'

export interface LocalNetworkGuard {
  /** The user has this address opened, not a site. Call what it answers at the end. */
  expect(url: string): () => void
  /** The same for an entry of the tab's history: what was refused there stays refused. */
  expectStep(url: string): () => void
  readonly started: Promise<unknown>
}

export interface LocalNetworkOptions {
  session: DevtoolsSession
  mainFrameId: string
  /** Of which hosts the engine has found that they lie inside, for all tabs. */
  insideHosts: Map<string, boolean>
  /** The site that has opened this tab by itself, and whose leading counts there. */
  openedBy?: string
  refused(url: string): void
  /** Whether somebody keeps the tab from being led on to another site. */
  isHeldBack(url: string): boolean
  askToSignIn(site: string): Promise<{ username: string; password: string } | null>
  complain(error: unknown): void
}

/**
 * Keeps websites from leading the tab into this computer or its network, where many services trust whoever reaches them.
 * The engine itself watches over frames and everything else that a site asks for, but not over whole pages. And keeps
 * sites that the agent has made from leading out.
 */
export function guardLocalNetwork(options: LocalNetworkOptions): LocalNetworkGuard {
  const { session, mainFrameId, openedBy = '', insideHosts, refused, isHeldBack, askToSignIn, complain } = options
  let shown = openedBy
  let requested = ''
  /** Several when one gives way to the next. */
  const expected = new Set<{ url: string; from: string }>()
  /** The sites that wanted to lead inside, by the addresses that they named, until the user opens one himself. */
  const refusedSites = new Map<string, string>()

  /** By the engine's id of the request: what has led there, and where it has arrived as soon as that is known. */
  const underway = new Map<string, Arrival>()

  /** The address that leads to this one: a redirect, whoever has this one opened, or the page that is shown. */
  function startOf(url: string, isRedirect: boolean): Arrival {
    const known = isRedirect ? undefined : [...expected].find((one) => one.url === url)
    const from = isRedirect ? requested : (known?.from ?? shown)
    requested = url
    return { from, isByUser: known?.from === url }
  }

  async function refuse(requestId: string, from: string, url: string): Promise<void> {
    refusedSites.set(url, from)
    refused(url)
    await session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
  }

  /** A name may be a public one when we look it up, and lead inside when the engine does. */
  async function decideOnAnswer(requestId: string, networkId: string, url: string): Promise<void> {
    const { from, isByUser, isInside } = underway.get(networkId) ?? { from: url, isByUser: true }
    underway.delete(networkId)
    const [start, end] = [hostOf(from), hostOf(url)]
    // What comes from the engine's cache was there before.
    const leadsInside = isInside ?? insideHosts.get(end)
    if (leadsInside && !isByUser && insideHosts.get(start) === false) return refuse(requestId, from, url)
    if (leadsInside !== undefined) insideHosts.set(end, leadsInside)
    await session.send('Fetch.continueRequest', { requestId })
  }

  async function decide(requestId: string, from: string, url: string): Promise<void> {
    if (leavesSite(from, url)) {
      // The page stays, and tells whoever asks what has failed there.
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      const words = `Only the user’s own browser follows links to ${hostOf(url)}`
      await session.send('Runtime.evaluate', { expression: `console.error(${JSON.stringify(words)})` })
    } else if (leadsOn(from, url) && isHeldBack(url)) {
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else if (await leadsInside(from, url)) await refuse(requestId, from, url)
    else await session.send('Fetch.continueRequest', { requestId })
  }

  session.on('Page.frameNavigated', ({ frame }) => {
    // A blank page may belong to the site that was there before, or has opened it.
    if (frame.id !== mainFrameId || frame.url === 'about:blank') return
    // The engine's error page loads anew by itself what it stands for.
    const wanted = frame.unreachableUrl && withoutFragment(frame.unreachableUrl)
    shown = wanted ? (refusedSites.get(wanted) ?? wanted) : frame.url
  })
  // It comes before the answer is held up. The address that answers says less: behind a proxy that is always the proxy's.
  session.on('Network.responseReceivedExtraInfo', ({ requestId, resourceIPAddressSpace: space }) => {
    const arrival = underway.get(requestId)
    if (arrival)
      arrival.isInside = space === 'Loopback' || space === 'Local' || (space === 'Public' ? false : undefined)
  })
  session.on('Fetch.requestPaused', (paused) => {
    const { requestId, networkId = '', redirectedRequestId, frameId, request, responseStatusCode } = paused
    const { url } = request
    let passed: Promise<unknown>
    if (frameId !== mainFrameId || paused.responseErrorReason) {
      underway.delete(networkId)
      passed = session.send('Fetch.continueRequest', { requestId })
    } else if (responseStatusCode !== undefined) passed = decideOnAnswer(requestId, networkId, url)
    else {
      const arrival = startOf(url, redirectedRequestId !== undefined)
      underway.set(networkId, arrival)
      passed = decide(requestId, arrival.from, url)
    }
    passed.catch(complain)
  })

  session.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
    askToSignIn(authChallenge.origin)
      .then(async (credentials) => {
        const response = credentials ? 'ProvideCredentials' : 'CancelAuth'
        const authChallengeResponse = { response, ...credentials } as const
        await session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse })
      })
      .catch(complain)
  })

  function expect(url: string, from: string): () => void {
    const own = { url, from }
    expected.add(own)
    return () => void expected.delete(own)
  }

  return {
    expect(address) {
      const url = withoutFragment(address)
      refusedSites.delete(url)
      return expect(url, url)
    },
    expectStep(address) {
      const url = withoutFragment(address)
      return expect(url, refusedSites.get(url) ?? url)
    },
    started: Promise.all([
      // Of all that it tells only where answers come from is wanted.
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      session.send('Fetch.enable', {
        patterns: [{ resourceType: 'Document' }, { resourceType: 'Document', requestStage: 'Response' }],
        handleAuthRequests: true,
      }),
    ]),
  }
}

interface Arrival {
  from: string
  /** Nobody else has chosen this address. */
  isByUser: boolean
  isInside?: boolean | undefined
}

function withoutFragment(url: string): string {
  return URL.parse(url)?.href.replace(/#.*/s, '') ?? url
}

/** Sites of the agent know what nobody else does, and an address could tell it. */
function leavesSite(from: string, to: string): boolean {
  // What a site has made itself has its origin, too.
  const { origin = '' } = URL.parse(from) ?? {}
  return isSiteAddress(origin) && hostOf(origin) !== hostOf(to)
}

/** Many a site leads to wherever its own address says. */
function leadsOn(from: string, to: string): boolean {
  const [start, end] = [from, to].map((url) => hostOf(url).replace(/^www\./, ''))
  return start !== '' && start !== end
}

async function leadsInside(from: string, to: string): Promise<boolean> {
  const [start, end] = [hostOf(from), hostOf(to)]
  return start !== end && (await isLocal(end)) && !(await isLocal(start))
}

function hostOf(url: string): string {
  return URL.parse(url)?.hostname.replace(/^\[|\]$/g, '') ?? ''
}

/** What can't be found can't be reached either. */
async function isLocal(host: string): Promise<boolean> {
  const found = isIP(host) ? [{ address: host }] : host ? await lookup(host, { all: true }).catch(() => []) : []
  return found.some(({ address }) => !isPublicAddress(address))
}
