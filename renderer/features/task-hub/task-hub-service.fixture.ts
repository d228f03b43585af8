/*
 * Provides sample records and a played service for the tests of the task hub. playTaskHub sets up
 * a fresh store, signs in and routes each request to the given answer function, while noting it as
 * method and path.
 */
import { createPinia, setActivePinia } from 'pinia'
import { installApi, reply, signIn, type SeenRequest } from '../../shell/http/http.fixture.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import type { TaskHubCatalogItem, TaskHubRelation, TaskHubUserTask } from './task-hub-records.ts'

export const aTask = (id: string): TaskHubCatalogItem => ({
  id,
  title: `Task ${id}`,
  source: { name: 'Board' },
  content_state: 'active',
})

export const aRelation = (itemId: string, status: TaskHubRelation['status'] = 'saved'): TaskHubRelation => ({
  id: `r${itemId}`,
  catalog_item_id: itemId,
  status,
  saved_at: '2026-03-10T09:00:00Z',
})

export const aUserTask = (relation: TaskHubRelation): TaskHubUserTask => ({
  task: aTask(relation.catalog_item_id),
  relation,
  availability: { state: 'available', reason_code: '' },
})

/** Signs a user in to a service that answers as told: data, or the status of a refusal. */
export function playTaskHub(answer: (request: string, seen: SeenRequest) => unknown) {
  // Has to come before useAuthStore, which takes the active Pinia.
  setActivePinia(createPinia())
  const tokens = signIn()
  const requests: string[] = []
  const seen = installApi(async (request) => {
    const path = request.url.split('/task-hub')[1]!
    // Noted before the answer is awaited, so a request that still hangs is already listed.
    requests.push(`${request.init.method} ${path}`)
    const data = await answer(`${request.init.method} ${path}`, request)
    // A bare number is read as the status of a refusal and so can't serve as data.
    return typeof data === 'number' ? reply({}, data) : reply({ status: 200, data })
  })
  const auth = useAuthStore()
  const enter = (id: string) => {
    // The tokens change before the user, so a watcher that runs at once on the new user already
    // finds the new ones.
    tokens.access = tokens.refresh = id
    auth.user = { id, email: `${id}@mail.test`, username: id, has_password: true }
  }
  enter('ann')
  return { requests, seen, enter }
}
