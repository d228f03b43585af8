import type { FastifyContextConfig } from 'fastify'
import type { CloudApp } from '../app.ts'
import { notAvailableHere } from '../reply.ts'

/** For whatever the product's own cloud does behind these addresses. Nobody's file is taken in to be refused then. */
export function refuseHere(app: CloudApp, urls: readonly string[], config: FastifyContextConfig = {}): void {
  const refuse = async () => {
    throw notAvailableHere()
  }
  const method = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']
  for (const url of urls) app.route({ method, url, config, onRequest: refuse, handler: refuse })
}
