/*
 * Has a new bot made by whoever scans a code. `begin` answers as soon as the code is ready, while
 * the same run goes on in the background; its outcome follows as an event. `current` holds the
 * latest run's controller, through which `stop` or another `begin` aborts it.
 */
import { registerApp } from '@larksuiteoapi/node-sdk'
import type { Answer, Event } from '../protocol.ts'
import { logCodes } from './codes-only.ts'
import { askForBot, createFeishuClient, ServiceFailure } from './feishu-client.ts'

/** Codes that make a bot when they are scanned. Only the last one counts. */
export interface Registration {
  begin(): Promise<Answer<'register'>>
  stop(): void
}

/** What the bot needs to be talked to. */
const ADDONS = {
  scopes: {
    tenant: ['im:message', 'im:message:send_as_bot', 'im:message.p2p_msg:readonly', 'im:message.group_at_msg:readonly'],
  },
  events: { items: { tenant: ['im.message.receive_v1'] } },
}

export function createRegistration(tell: (event: Event) => void): Registration {
  let current: AbortController | undefined

  function begin(): Promise<Answer<'register'>> {
    current?.abort()
    const { signal } = (current = new AbortController())
    const code = Promise.withResolvers<Answer<'register'>>()
    let isThereCode = false

    async function register(): Promise<void> {
      const { client_id, client_secret, user_info } = await registerApp({
        signal,
        createOnly: true,
        addons: ADDONS,
        onQRCodeReady({ url, expireIn }) {
          isThereCode = true
          // The library counts in seconds: an `expireIn` of 600 becomes a moment 600,000 ms from
          // now.
          code.resolve({ url, expiresAt: Date.now() + expireIn * 1000 })
        },
      })
      const region = user_info?.tenant_brand === 'lark' ? 'lark' : 'feishu'
      const app = { region, appId: client_id, secret: client_secret } as const
      // The bot exists, whoever is asked for its name.
      const bot = await askForBot(createFeishuClient(app)).catch(() => null)
      tell({ event: 'registered', app, name: bot?.name ?? app.appId })
    }

    register().catch((error: unknown) => {
      const { code: reason } = Object(error) as { code?: unknown }
      logCodes('Registration', [error])
      // Until there is a code the caller still waits for the promise, so the failure is its
      // answer. Later the promise is settled, and only an event can report it.
      if (!isThereCode) return code.reject(new ServiceFailure('unreachable'))
      // After an abort no event follows, so a replaced run can't be mistaken for the end of the
      // new one.
      if (signal.aborted) return
      tell({ event: 'registration-ended', reason: reason === 'access_denied' ? 'denied' : 'expired' })
    })
    return code.promise
  }

  return { begin, stop: () => current?.abort() }
}
