import type { CloudApp } from '../app.ts'
import { refuseHere } from './refused.ts'

/** Templates are made out of files by the product's own cloud. Here there are none, and nobody can make any. */
export function servePresentationTemplates(app: CloudApp): void {
  const none = { items: [], next_cursor: null }
  app.get('/api/v1/presentation-templates', async () => none)
  app.get('/api/v1/presentation-template-imports', async () => none)
  refuseHere(app, [
    '/api/v1/presentation-templates/imports',
    '/api/v1/presentation-templates/upgrades',
    '/api/v1/presentation-templates/compilation/retry',
  ])
}
