import type { FastifyInstance } from 'fastify'

/**
 * Lets tests see how the application bears a service in trouble. `route` is method and path as they were registered,
 * such as "POST /api/v1/auth/refresh".
 */
export type ForceFailure = (route: string, status: number, times?: number) => void

export function createForcedFailures(app: FastifyInstance): ForceFailure {
  const failures = new Map<string, { status: number; times: number }>()
  app.addHook('onRequest', async (request, reply) => {
    const failure = failures.get(`${request.method} ${request.routeOptions.url}`)
    if (!failure || failure.times <= 0) return
    failure.times -= 1
    return reply.code(failure.status).send({ status: failure.status, success: false, message: 'Forced to fail' })
  })
  return (route, status, times = 1) => void failures.set(route, { status, times })
}
