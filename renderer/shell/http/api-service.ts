/*
 * Gives services common ways to build paths, queries and headers, and to send requests through an
 * HTTP client that the constructor can replace. A subclass passes its endpoint once and puts it
 * before a path with `buildPath`; the request methods take a path as it is and don't add the
 * endpoint themselves. Replies come back as `unknown`, so the subclass has to establish their
 * shape.
 */
import { httpClient, type HttpClient, type HttpRequestOptions } from './http-client.ts'

export interface WorkflowContext {
  sessionId?: string | null
  sceneId?: string | number | null
  scriptId?: string | number | null
}

/**
 * Base of a service of the product API. Requests take paths below the API root, as `buildPath` makes them, with
 * identifiers already encoded.
 */
export class BaseApiService {
  protected readonly client: HttpClient
  protected readonly baseEndpoint: string

  /** The endpoint begins below the API root, such as "/v1/auth". */
  constructor(baseEndpoint: string, client: HttpClient = httpClient) {
    // The root is added later, so it would appear twice. Only the whole segment counts: "/apis"
    // passes.
    if (baseEndpoint === '/api' || baseEndpoint.startsWith('/api/')) {
      throw new Error(
        'BaseApiService endpoint must be relative to the configured /api root; ' +
          `use /v1/... instead of ${baseEndpoint}`,
      )
    }
    this.baseEndpoint = baseEndpoint
    this.client = client
  }

  protected buildPath(path: string): string {
    return this.baseEndpoint + path
  }

  /** A list repeats its name; absent values are left out. */
  protected buildQuery(params: object): string {
    const query = new URLSearchParams()
    for (const [name, value] of Object.entries(params)) {
      // Wrapping and flattening treats single values and lists alike: 5 becomes [5], [1, 2] stays
      // as it is, and an empty list adds nothing. Absent items within a list are skipped too; 0,
      // false and empty text are kept.
      for (const item of [value].flat()) if (item !== null && item !== undefined) query.append(name, String(item))
    }
    return query.toString()
  }

  /**
   * Spreading a falsy value adds no header. The scene is compared with null instead, so that scene
   * 0 still gets one.
   */
  protected buildWorkflowHeaders({ sessionId, sceneId, scriptId }: WorkflowContext): Record<string, string> {
    return {
      ...(sessionId && { 'X-Workflow-Session': String(sessionId) }),
      ...(sceneId != null && { 'X-Workflow-Scene': String(sceneId) }),
      ...(scriptId && { 'X-Script-Id': String(scriptId) }),
    }
  }

  protected getPaginatedList(path: string, params: object = {}): Promise<unknown> {
    const query = this.buildQuery(params)
    // An empty query leaves the path without a question mark.
    return this.client.get(path + (query && `?${query}`))
  }

  protected getResource(path: string, id: string | number): Promise<unknown> {
    return this.client.get(`${path}/${id}`)
  }

  protected createResource(path: string, body: unknown, options?: HttpRequestOptions): Promise<unknown> {
    return this.client.post(path, body, options)
  }

  protected updateResource(
    path: string,
    id: string | number,
    body: unknown,
    options?: HttpRequestOptions,
  ): Promise<unknown> {
    return this.client.put(`${path}/${id}`, body, options)
  }

  protected deleteResource(path: string, id: string | number): Promise<unknown> {
    return this.client.delete(`${path}/${id}`)
  }

  protected getTaskStatus(path: string, taskId: string): Promise<unknown> {
    return this.client.get(`${path}/tasks/${taskId}`)
  }

  /**
   * The default lies directly below the API root, not below the service's endpoint.
   */
  protected healthCheck(path = '/health'): Promise<unknown> {
    return this.client.get(path)
  }

  protected uploadFile(
    path: string,
    file: Blob,
    fields: Record<string, string | Blob> = {},
    options?: HttpRequestOptions,
  ): Promise<unknown> {
    const form = new FormData()
    form.append('file', file)
    // Appending doesn't replace: a field named "file" would travel as a second entry after the
    // file.
    for (const [name, value] of Object.entries(fields)) form.append(name, value)
    return this.client.upload(path, form, options)
  }
}
