/*
 * Maps the operations on published cases to HTTP requests under one base endpoint and unwraps the
 * `data` member of each reply. Failures of the client pass through to the caller.
 */
import { BaseApiService } from '../../shell/http/api-service.ts'

/** For whoever publishes cases. No screen of the application does so far. */
export class AdminCaseShowcaseApi extends BaseApiService {
  constructor() {
    super('/v1/admin/case-showcases')
  }

  async list(query: object = {}): Promise<unknown> {
    const text = this.buildQuery(query)
    // The question mark is added only when the query yields some text.
    return dataOf(await this.client.get(this.baseEndpoint + (text && `?${text}`)))
  }

  async get(id: string): Promise<unknown> {
    return dataOf(await this.client.get(this.#path(id)))
  }

  async create(body: object): Promise<unknown> {
    return dataOf(await this.client.post(this.baseEndpoint, body))
  }

  async update(id: string, body: object): Promise<unknown> {
    return dataOf(await this.client.put(this.#path(id), body))
  }

  async publish(id: string): Promise<unknown> {
    return dataOf(await this.client.post(`${this.#path(id)}/publish`))
  }

  async archive(id: string): Promise<unknown> {
    return dataOf(await this.client.post(`${this.#path(id)}/archive`))
  }

  async delete(id: string): Promise<unknown> {
    return dataOf(await this.client.delete(this.#path(id)))
  }

  /**
   * Encoding keeps an id within one path segment: 'a/b' becomes 'a%2Fb'.
   */
  #path(id: string): string {
    return this.buildPath(`/${encodeURIComponent(id)}`)
  }
}

/**
 * An empty reply, or one without `data`, gives undefined instead of throwing.
 */
function dataOf(reply: unknown): unknown {
  return (reply as { data?: unknown } | null)?.data
}
