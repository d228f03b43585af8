import { Type } from '@fastify/type-provider-typebox'
import { OPEN, type CloudApp } from '../app.ts'

/** The feed of the application's own updates. A computer knows of no newer version than the one that runs on it. */
export function serveUpdateFeed(app: CloudApp, version: string): void {
  const FeedFile = Type.Object({ file: Type.String({ pattern: '^latest-[a-z0-9]+-[a-z0-9]+\\.json$' }) })
  const schema = { params: FeedFile }
  app.get('/desktop-updates/:channel/:platform/:file', { ...OPEN, schema }, async () => ({ version }))
}
