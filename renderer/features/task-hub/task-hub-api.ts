/*
 * Turns calls about tasks into HTTP requests under one base path and hands back the data inside
 * each reply. Reads go through #get, which builds the query, and writes through #post, which sends
 * a JSON body; both end in dataOf. Ids are encoded wherever they become part of a path. The return
 * types are only asserted, so a change in the service shows up where a caller uses the value, not
 * here.
 */
import { BaseApiService } from '../../shell/http/api-service.ts'
import type { HttpClient } from '../../shell/http/http-client.ts'
import type {
  TaskHubAccessRecord,
  TaskHubCatalogItem,
  TaskHubDetail,
  TaskHubExternalLinkDecision,
  TaskHubFacets,
  TaskHubPage,
  TaskHubRelation,
  TaskHubRelationStatus,
  TaskHubReport,
  TaskHubReportType,
  TaskHubUserTask,
  TaskHubUserTaskAction,
} from './task-hub-records.ts'

/** Lists repeat their name. What is absent, null or empty isn't sent. */
export type TaskHubSearchParams = Readonly<Record<string, string | number | readonly string[] | null | undefined>>

/** The service's directory of tasks, and what the user has kept of it. Its answers aren't checked. */
export class TaskHubApi extends BaseApiService {
  constructor(client?: HttpClient) {
    super('/v1/task-hub', client)
  }

  access(): Promise<TaskHubAccessRecord> {
    return this.#get('/access')
  }

  search(params: TaskHubSearchParams = {}): Promise<TaskHubPage<TaskHubCatalogItem>> {
    return this.#get('/catalog/search', params)
  }

  facets(params: TaskHubSearchParams = {}): Promise<TaskHubFacets> {
    return this.#get('/catalog/facets', params)
  }

  detail(itemId: string): Promise<TaskHubDetail> {
    // Encoding keeps an id in one path segment: "a/b?" becomes "a%2Fb%3F" instead of adding a
    // segment and starting a query.
    return this.#get(`/catalog/items/${encodeURIComponent(itemId)}`)
  }

  userTasks(
    status: TaskHubRelationStatus,
    { cursor, limit }: { cursor?: string; limit?: number } = {},
  ): Promise<TaskHubPage<TaskHubUserTask>> {
    // A limit of 0 becomes undefined and is left out, so the service's own page size applies.
    return this.#get('/user-tasks', { status, cursor, limit: limit || undefined })
  }

  async userTaskRelations(itemIds: readonly string[]): Promise<readonly TaskHubRelation[]> {
    // Nothing to ask about, so the answer is known without a request.
    if (itemIds.length === 0) return []
    const { relations } = await this.#get<{ relations: readonly TaskHubRelation[] }>('/user-tasks/relations', {
      catalog_item_id: itemIds,
    })
    return relations
  }

  /** The same idempotency key again has the effect of one request, here as in the next ones. */
  addUserTask(itemId: string, createdFrom: string, idempotencyKey: string): Promise<TaskHubUserTask> {
    const body = { catalog_item_id: itemId, created_from: createdFrom, idempotency_key: idempotencyKey }
    return this.#post('/user-tasks', body)
  }

  confirmAssistantProposal(proposalId: string, itemIds: readonly string[], idempotencyKey: string): Promise<unknown> {
    const body = { catalog_item_ids: itemIds, idempotency_key: idempotencyKey }
    return this.#post(`/assistant-proposals/${encodeURIComponent(proposalId)}:confirm`, body)
  }

  /** Answers the task as it is now; what it answers to "remove" says nothing. */
  mutateUserTask(relationId: string, action: TaskHubUserTaskAction, idempotencyKey: string): Promise<TaskHubUserTask> {
    // The action follows the encoded id, so "r/1" with "archive" gives
    // "/user-tasks/r%2F1:archive". A colon inside the id is encoded as well, which leaves the last
    // one as the only separator.
    const path = `/user-tasks/${encodeURIComponent(relationId)}:${action}`
    return this.#post(path, { idempotency_key: idempotencyKey })
  }

  createExternalLinkDecision(
    itemId: string,
    entryPoint: string,
    idempotencyKey: string,
  ): Promise<TaskHubExternalLinkDecision> {
    // openTaskHubExternalDecision keeps the key until this call succeeds, so a repeat after a
    // failure arrives under the same key.
    const path = `/catalog/items/${encodeURIComponent(itemId)}:open-source`
    return this.#post(path, { entry_point: entryPoint, idempotency_key: idempotencyKey })
  }

  createReport(itemId: string, reportType: TaskHubReportType, description: string): Promise<TaskHubReport> {
    // Unlike the other writes, this one carries no idempotency key: each call is a request of its
    // own.
    const path = `/catalog/items/${encodeURIComponent(itemId)}/reports`
    return this.#post(path, { report_type: reportType, description })
  }

  async reports(limit = 50): Promise<readonly TaskHubReport[]> {
    return (await this.#get<{ reports: readonly TaskHubReport[] }>('/reports', { limit })).reports
  }

  async #get<Data>(path: string, params: TaskHubSearchParams = {}): Promise<Data> {
    // Drops empty strings only. A 0 stays, and null or undefined are left to buildQuery.
    const present = Object.entries(params).filter(([, value]) => value !== '')
    const query = this.buildQuery(Object.fromEntries(present))
    // An empty query adds nothing, not even the question mark.
    return dataOf(await this.client.get(this.buildPath(path) + (query && `?${query}`)))
  }

  async #post<Data>(path: string, body: object): Promise<Data> {
    return dataOf(await this.client.post(this.buildPath(path), body))
  }
}

/** The one that the whole page uses. */
export const taskHubApi = new TaskHubApi()

function dataOf<Data>(reply: unknown): Data {
  // The cast checks nothing: a reply object without data yields undefined, on which
  // userTaskRelations and reports would then throw.
  return (reply as { data: Data }).data
}
