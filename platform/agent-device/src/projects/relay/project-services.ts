import type { Store } from '../../storage/store.ts'

/**
 * On which service each shared project has begun. It goes by no other: whoever keeps one could name people to it that its
 * owner doesn't know.
 */
export interface ProjectServices {
  /** Whether the project may go by this service. One that has begun nowhere yet may. */
  allows(projectId: string, service: string): boolean
  /** From now on no other counts. */
  began(projectId: string, service: string): void
}

export function createProjectServices(store: Store): ProjectServices {
  return {
    allows(projectId, service) {
      const known = store.first<{ service: string }>('SELECT service FROM project_service WHERE project = ?', projectId)
      return known === undefined || known.service === service
    },
    began(projectId, service) {
      store.run('INSERT INTO project_service VALUES (?, ?) ON CONFLICT DO NOTHING', projectId, service)
    },
  }
}
