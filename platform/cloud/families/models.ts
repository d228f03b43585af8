import type { CloudApp } from '../app.ts'
import { accepted } from '../reply.ts'

/** No models run on this service: people connect providers of their own. */
export function serveModels(app: CloudApp): void {
  app.get('/api/v1/chat/models', async () => accepted({ models: [] }))
}
