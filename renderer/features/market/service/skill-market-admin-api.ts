/*
 * Maps the work of publishing skills onto HTTP calls below one admin path. The public members
 * choose a path and a body, and the private helpers build the full path, send the request through
 * the inherited client and unwrap the answer with `dataOf`. Uploads take the inherited
 * `uploadFile` instead. Results stay `unknown` and are not checked here, so a caller has to test
 * them before use; an answer that is no JSON object yields `undefined`.
 */
import { BaseApiService } from '../../../shell/http/api-service.ts'
import { dataOf } from './skill-market-api.ts'

/** For whoever publishes skills. No screen of the application does so far. */
export class SkillMarketAdminApi extends BaseApiService {
  /**
   * Takes its type from the base constructor's second parameter, so the two cannot drift apart.
   */
  constructor(client?: ConstructorParameters<typeof BaseApiService>[1]) {
    super('/v1/admin/skill-market', client)
  }

  /**
   * Arrow fields keep their `this`, so a member can be handed on as a callback and still reach the
   * private helpers.
   */
  listCategories = (query?: object) => this.#list('/categories', query)
  createCategory = (body: object) => this.#post('/categories', body)
  updateCategory = (id: string, body: object) => this.#put(`/categories/${encodeURIComponent(id)}`, body)
  deleteCategory = (id: string) => this.#delete(`/categories/${encodeURIComponent(id)}`)

  listSkills = (query?: object) => this.#list('/skills', query)
  /**
   * Shares the reading helper with the lists, just without a query.
   */
  getSkill = (id: string) => this.#list(skillPath(id))
  createSkill = (body: object) => this.#post('/skills', body)
  updateSkill = (id: string, body: object) => this.#put(skillPath(id), body)
  deleteSkill = (id: string) => this.#delete(skillPath(id))
  publishSkill = (id: string) => this.#post(`${skillPath(id)}/publish`)
  /**
   * Sends an empty object when there is nothing to say, unlike publish, hide and archive, which
   * pass no body.
   */
  approveSecurityReview = (id: string, body: object = {}) =>
    this.#post(`${skillPath(id)}/security-review/approve`, body)
  hideSkill = (id: string) => this.#post(`${skillPath(id)}/hide`)
  archiveSkill = (id: string) => this.#post(`${skillPath(id)}/archive`)

  async uploadAsset(assetType: string, file: Blob): Promise<unknown> {
    return dataOf(await this.uploadFile(this.buildPath('/assets'), file, { asset_type: assetType }))
  }

  /** Without a wish the service decides whether the version becomes the current one. */
  async uploadVersion(
    id: string,
    file: Blob,
    { version, changelog, make_current: isCurrent }: SkillVersionFields = {},
  ): Promise<unknown> {
    // Empty texts are left out, but `make_current` is tested against undefined so that an explicit
    // false survives: { version: '', make_current: false } sends just make_current as 'false'.
    const fields = {
      ...(version && { version }),
      ...(changelog && { changelog }),
      ...(isCurrent !== undefined && { make_current: String(isCurrent) }),
    }
    return dataOf(await this.uploadFile(this.buildPath(`${skillPath(id)}/versions`), file, fields))
  }

  listSources = () => this.#list('/sources')
  createSource = (body: object) => this.#post('/sources', body)
  updateSource = (id: string, body: object) => this.#put(`/sources/${encodeURIComponent(id)}`, body)
  syncSource = (id: string) => this.#post(`/sources/${encodeURIComponent(id)}/sync`)

  listCandidates = (query?: object) => this.#list('/candidates', query)
  importCandidate = (id: string, body: object) => this.#post(`/candidates/${encodeURIComponent(id)}/import`, body)
  ignoreCandidate = (id: string) => this.#post(`/candidates/${encodeURIComponent(id)}/ignore`)

  getUsageSummary = (query?: object) => this.#list('/analytics/summary', query)

  async #list(path: string, query?: object): Promise<unknown> {
    return dataOf(await this.getPaginatedList(this.buildPath(path), query))
  }

  async #post(path: string, body?: object): Promise<unknown> {
    return dataOf(await this.client.post(this.buildPath(path), body))
  }

  async #put(path: string, body: object): Promise<unknown> {
    return dataOf(await this.client.put(this.buildPath(path), body))
  }

  async #delete(path: string): Promise<unknown> {
    return dataOf(await this.client.delete(this.buildPath(path)))
  }
}

export interface SkillVersionFields {
  readonly version?: string
  readonly changelog?: string
  readonly make_current?: boolean
}

/**
 * Encoding keeps an id within one path segment: 'a/b' gives '/skills/a%2Fb'. Callers append their
 * own suffix, so the id must not be encoded before.
 */
function skillPath(id: string): string {
  return `/skills/${encodeURIComponent(id)}`
}
