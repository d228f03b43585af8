import { OPEN, type CloudApp } from '../app.ts'
import { createCopies } from '../publications/copies.ts'
import { serveLinks } from '../publications/serve-links.ts'
import { serveUploads } from '../publications/serve-uploads.ts'
import { createShares } from '../publications/shares.ts'
import type { Store } from '../store.ts'
import { refuseHere } from './refused.ts'

export interface PublicationsDependencies {
  store: Store
  /** Where links lead to. A link to this computer opens for nobody else: without another address nothing is shared. */
  origin: string | undefined
  now(): number
}

/** What people show to others: a copy of a note, a presentation or a file, and the links that open it. */
export function servePublications(app: CloudApp, { store, origin, now }: PublicationsDependencies): void {
  if (origin === undefined) {
    refuseHere(app, [
      '/api/v1/artifacts/*',
      '/api/v1/artifact-publish-sessions',
      '/api/v1/artifact-publish-sessions/*',
      '/api/v1/artifact-shares/*',
      '/api/v1/device-artifacts/*',
      '/api/v1/device-artifact-publication-sessions/*',
      '/api/v1/document-exports/*',
      '/api/v1/published-artifacts/*',
    ])
    refuseHere(app, ['/api/v1/public/artifact-shares/*'], OPEN.config)
    return
  }
  const copies = createCopies(store, now)
  const shares = createShares(store, now)
  serveUploads(app, { store, copies, shares, origin })
  serveLinks(app, { copies, shares, origin })
}
