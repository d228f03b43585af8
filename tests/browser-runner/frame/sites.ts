/*
 * Keeps the sites in IndexedDB, by session id, for the runner that changes them and the service
 * worker that reads them. Each call opens the database and closes it again.
 */
import type { PreviewBundle } from '../../../renderer/features/browser-runner/preview-bundle.ts'

/** The engine stops a service worker whenever it is idle, so what it serves lies in a database. */
export async function changeSites<Result>(work: (sites: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
  const opening = indexedDB.open('sites', 1)
  // Runs only when the database is first made.
  opening.onupgradeneeded = () => opening.result.createObjectStore('sites', { keyPath: 'sessionId' })
  const database = await settled(opening)
  try {
    // `work` must make its request at once, because an idle transaction ends by itself.
    return await settled(work(database.transaction('sites', 'readwrite').objectStore('sites')))
  } finally {
    database.close()
  }
}

export async function findSite(sessionId: string): Promise<PreviewBundle | undefined> {
  return changeSites<PreviewBundle | undefined>(
    (sites) => sites.get(sessionId) as IDBRequest<PreviewBundle | undefined>,
  )
}

function settled<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error!)
  })
}
