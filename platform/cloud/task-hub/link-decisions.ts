import { randomBytes, randomUUID } from 'node:crypto'
import { lookup } from 'node:dns/promises'
import { Refusal } from '../reply.ts'

/** What the shell needs to open a source, and to see that its name still leads to the same place. */
export interface LinkDecision {
  url: string
  canonical_host: string
  action_id: string
  expires_at: string
  resolved_ips: string[]
}

/** Lets one account open one source once, within a minute. A new start of the service forgets them. */
export interface LinkDecisions {
  /** Answers the token that stands for the decision. */
  create(accountId: string, url: string): string
  resolve(accountId: string, token: string): Promise<LinkDecision>
  /** The source has been opened. */
  acknowledge(accountId: string, token: string): void
}

/** Answers all addresses of a host. */
export type LookUp = (host: string) => Promise<string[]>

const LIFETIME_MS = 60_000

export function createLinkDecisions(now: () => number, lookUp: LookUp = lookUpInSystem): LinkDecisions {
  const decisions = new Map<string, Decision>()

  function take(accountId: string, token: string, state: Decision['state']): Decision {
    const decision = decisions.get(token)
    if (decision?.accountId !== accountId || decision.state !== state || decision.expiresAt <= now()) {
      throw new Refusal('not_found')
    }
    return decision
  }

  return {
    create(accountId, url) {
      for (const [token, { expiresAt }] of decisions) if (expiresAt <= now()) decisions.delete(token)
      const token = randomBytes(64).toString('base64url')
      decisions.set(token, { accountId, url, state: 'made', expiresAt: now() + LIFETIME_MS })
      return token
    },

    async resolve(accountId, token) {
      const decision = take(accountId, token, 'made')
      decision.state = 'resolved'
      const { url, expiresAt } = decision
      const host = URL.parse(url)?.hostname
      if (!host) throw new Refusal('not_found')
      return {
        url,
        canonical_host: host,
        action_id: randomUUID(),
        expires_at: new Date(expiresAt).toISOString(),
        resolved_ips: await lookUp(host).catch(() => {
          throw new Refusal('unavailable')
        }),
      }
    },

    acknowledge(accountId, token) {
      take(accountId, token, 'resolved')
      decisions.delete(token)
    },
  }
}

interface Decision {
  accountId: string
  url: string
  state: 'made' | 'resolved'
  expiresAt: number
}

async function lookUpInSystem(host: string): Promise<string[]> {
  return (await lookup(host, { all: true })).map(({ address }) => address)
}
