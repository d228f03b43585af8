import { memberOf } from '../diagnostics/thrown-values.ts'
import { BaseApiService } from '../http/api-service.ts'
import type { TelemetryContext } from './telemetry-context.ts'
import type { TelemetryEvent } from './telemetry-event.ts'

export interface TelemetryBatch {
  batch_id: string
  sdk: { name: string; version: string }
  context: TelemetryContext
  sent_at: string
  payload_bytes: number
  events: TelemetryEvent[]
}

export interface BatchReceipt {
  /** How long the service wants to be left alone. */
  retryAfterMs?: number
}

type Query = Record<string, unknown>

export class ClientAnalyticsApi extends BaseApiService {
  constructor() {
    super('/v1')
  }

  async reportBatch(batch: TelemetryBatch): Promise<BatchReceipt> {
    const reply = await this.client.post(this.buildPath('/client-analytics/events:batch'), batch)
    const retryAfterMs = memberOf(memberOf(reply, 'data'), 'retry_after_ms')
    return typeof retryAfterMs === 'number' ? { retryAfterMs } : {}
  }

  /** This and what follows is for administrators. */
  getDashboard = (query?: Query) => this.#read('dashboard', query)
  getEvents = (query?: Query) => this.#read('events', query)
  getFunnels = (query?: Query) => this.#read('funnels', query)
  getFeatures = (query?: Query) => this.#read('features', query)
  getReleases = (query?: Query) => this.#read('releases', query)

  runMaintenance(query: Query = {}): Promise<unknown> {
    const parameters = this.buildQuery(query)
    const path = this.buildPath('/admin/client-analytics/maintenance:run')
    return this.client.post(path + (parameters && `?${parameters}`))
  }

  #read(report: string, query?: Query): Promise<unknown> {
    return this.getPaginatedList(this.buildPath(`/admin/client-analytics/${report}`), query)
  }
}
