import { defineStore } from 'pinia'
import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { taskHubApi } from './task-hub-api.ts'
import type {
  TaskHubPage,
  TaskHubRelation,
  TaskHubRelationStatus,
  TaskHubUserTask,
  TaskHubUserTaskAction,
} from './task-hub-records.ts'

type Pages = Readonly<Partial<Record<TaskHubRelationStatus, TaskHubPage<TaskHubUserTask>>>>

/** The tasks that whoever is signed in has kept. The service alone stores them. */
export const useTaskHubUserTaskStore = defineStore('task-hub-user-tasks', () => {
  /** The page of each list that was loaded last. */
  const pages = shallowRef<Pages>({})
  /** By the ids of the tasks. */
  const relations = shallowReactive(new Map<string, TaskHubRelation>())
  const running = shallowReactive(new Map<string, Promise<unknown>>())
  /** Of changes that have failed: a repeated one must not take effect twice. */
  const idempotencyKeys = new Map<string, string>()
  const loads = shallowReactive(new Set<object>())
  const latestLoads = new Map<TaskHubRelationStatus, object>()

  const auth = useAuthStore()
  // An answer meant for the last user never arrives: the HTTP client sees to it.
  watch(
    () => auth.user?.id,
    () => {
      pages.value = {}
      for (const memory of [relations, running, idempotencyKeys, loads, latestLoads]) memory.clear()
    },
    { flush: 'sync' },
  )

  /** A change that is under way isn't begun again; both callers get its outcome. */
  function once<Result>(change: string, request: (idempotencyKey: string) => Promise<Result>): Promise<Result> {
    const begun = running.get(change) as Promise<Result> | undefined
    if (begun) return begun
    const idempotencyKey = idempotencyKeys.get(change) ?? crypto.randomUUID()
    idempotencyKeys.set(change, idempotencyKey)
    const run = request(idempotencyKey)
      .then((result) => {
        idempotencyKeys.delete(change)
        return result
      })
      .finally(() => {
        if (running.get(change) === run) running.delete(change)
      })
    running.set(change, run)
    return run
  }

  /** Shows the task where it belongs from now on, and nowhere when it was removed. */
  function put(relationId: string, changed: TaskHubUserTask | undefined): void {
    const next: { -readonly [Status in keyof Pages]: Pages[Status] } = {}
    for (const status of ['saved', 'archived'] as const) {
      const page = pages.value[status]
      if (!page) continue
      const others = page.items.filter(({ relation }) => relation.id !== relationId)
      const isHere = changed?.relation.status === status
      next[status] = { ...page, items: isHere ? [changed, ...others] : others }
    }
    pages.value = next
    if (changed) relations.set(changed.relation.catalog_item_id, changed.relation)
  }

  async function mutate(relation: TaskHubRelation, action: TaskHubUserTaskAction): Promise<void> {
    const answer = await once(`${action}:${relation.id}`, (key) => taskHubApi.mutateUserTask(relation.id, action, key))
    if (action === 'remove') relations.delete(relation.catalog_item_id)
    put(relation.id, action === 'remove' ? undefined : answer)
  }

  return {
    pages,
    loading: computed(() => loads.size > 0),

    async load(status: TaskHubRelationStatus, options: { cursor?: string; limit?: number } = {}): Promise<void> {
      const load = {}
      loads.add(load)
      latestLoads.set(status, load)
      try {
        const page = await taskHubApi.userTasks(status, options)
        if (latestLoads.get(status) !== load) return
        pages.value = { ...pages.value, [status]: page }
        for (const { relation } of page.items) relations.set(relation.catalog_item_id, relation)
      } finally {
        loads.delete(load)
      }
    },

    async hydrate(itemIds: readonly string[]): Promise<void> {
      const known = itemIds.map((id) => [id, relations.get(id)] as const)
      const answer = await taskHubApi.userTaskRelations(itemIds)
      const found = new Map(answer.map((relation) => [relation.catalog_item_id, relation]))
      for (const [id, before] of known) {
        const relation = found.get(id)
        // What the user has changed meanwhile is newer than the answer.
        if (relations.get(id) !== before) continue
        if (relation) relations.set(id, relation)
        else relations.delete(id)
      }
    },

    relationFor: (itemId: string): TaskHubRelation | undefined => relations.get(itemId),

    /** "add:" with the id of a task, or an action, a colon and the id of a relation. */
    isPending: (change: string): boolean => running.has(change),

    async save(itemId: string, createdFrom: 'catalog' | 'detail'): Promise<void> {
      const relation = relations.get(itemId)
      if (relation?.status === 'archived') return mutate(relation, 'restore')
      const added = await once(`add:${itemId}`, (key) => taskHubApi.addUserTask(itemId, createdFrom, key))
      put(added.relation.id, added)
    },

    mutate,

    /** Keeps those tasks of all that the agent has proposed. */
    async confirmAssistantProposal(proposalId: string, itemIds: readonly string[]): Promise<void> {
      await once(`confirm:${[proposalId, ...itemIds].join(' ')}`, (key) =>
        taskHubApi.confirmAssistantProposal(proposalId, itemIds, key),
      )
    },
  }
})
