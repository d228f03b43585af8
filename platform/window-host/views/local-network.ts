import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import ipaddr from 'ipaddr.js'
import type { DevtoolsSession } from '../devtools/session.ts'

export interface LocalNetworkOptions {
  session: DevtoolsSession
  mainFrameId: string
  /** The address from which the tab is led to another: that of its page, or what somebody has asked for since. */
  from(): string
  refused(url: string): void
  complain(error: unknown): void
}

/**
 * Keeps websites from leading the tab into this computer or its network, where many services trust whoever reaches them.
 * The engine itself watches over frames and everything else that a site asks for, but not over whole pages.
 */
export async function guardLocalNetwork(options: LocalNetworkOptions): Promise<void> {
  const { session, mainFrameId, from, refused, complain } = options

  async function decide(requestId: string, url: string): Promise<void> {
    if (await leadsInside(from(), url)) {
      refused(url)
      await session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    } else await session.send('Fetch.continueRequest', { requestId })
  }

  session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    // For a frame any address will do: it passes.
    decide(requestId, frameId === mainFrameId ? request.url : from()).catch(complain)
  })
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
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
  return found.some(({ address }) => ipaddr.process(address).range() !== 'unicast')
}
