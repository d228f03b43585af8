import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Login, Logins } from './accounts/logins.ts'
import { type Asked, Refusal } from './reply.ts'

declare module 'fastify' {
  interface FastifyContextConfig {
    /** For everybody on this computer: all other routes need an access token. */
    isOpen?: true
  }
  interface FastifyRequest {
    login: Login | null
  }
}

/**
 * Every web page in any browser of this machine can send requests here, forms without any preflight among them, and a
 * name of a stranger's may lead here too. No handler sees them.
 */
export function refuseStrangers(app: FastifyInstance, pageOrigins: readonly string[]): void {
  app.addHook('onRequest', async ({ headers: { host, origin } }) => {
    if (!isOwnHost(host)) throw new Refusal('stranger')
    if (origin !== undefined && !pageOrigins.includes(origin)) throw new Refusal('stranger')
  })
}

/** Whether a request was meant for this computer, by the name that it was sent to. */
export function isOwnHost(host = ''): boolean {
  return /^(127\.0\.0\.1|localhost)(:\d+)?$/i.test(host)
}

export function requireLogin(app: FastifyInstance, logins: Pick<Logins, 'find'>): void {
  app.decorateRequest('login', null)
  app.addHook('onRequest', async (request) => {
    if (request.is404 || request.routeOptions.config.isOpen) return
    const token = bearerOf(request)
    request.login = token === null ? null : logins.find(token)
    if (!request.login) throw new Refusal('signed_out')
  })
}

/** Who asks, on routes that aren't open. */
export function loginOf({ login }: FastifyRequest): Login {
  if (!login) throw new Refusal('signed_out')
  return login
}

export function bearerOf({ headers }: Asked): string | null {
  return /^Bearer +(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? null
}

/**
 * Only harmless pictures are ever shown by a browser that was led straight to an answer; anything else is saved. Within
 * the application's pages both can be used alike.
 */
export function keepAnswersInert(app: FastifyInstance): void {
  app.addHook('onSend', async (_request, reply) => {
    const [mediaType = ''] = String(reply.getHeader('content-type') ?? '').split(';')
    reply.header('x-content-type-options', 'nosniff')
    if (!reply.hasHeader('cache-control')) reply.header('cache-control', 'no-store')
    if (mediaType === 'image/svg+xml') reply.header('content-security-policy', 'sandbox')
    if (!SHOWN_MEDIA_TYPES.includes(mediaType) && !reply.hasHeader('content-disposition')) {
      reply.header('content-disposition', 'attachment')
    }
  })
}

const SHOWN_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
