import { BaseApiService } from '../shell/http/api-service.ts'
import type { ChatModel } from './model-records.ts'

/** The cloud's answer. It is of use only with status 200 and a list of models. */
export interface ModelListReply {
  status?: number
  message?: string
  data?: { models?: ChatModel[] }
}

const CACHED_FOR_MS = 60_000

/** The user's own models must not wait for ever for a cloud that doesn't answer. */
const TIMEOUT_MS = 15_000

/** Asks the cloud service which models it has. */
export class ChatModelListApi extends BaseApiService {
  /** Both by what was asked for. */
  readonly #cached = new Map<string, { reply: ModelListReply; expiresAt: number }>()
  readonly #running = new Map<string, Promise<ModelListReply>>()

  constructor() {
    super('/v1/chat')
  }

  /** A list is kept for a minute. The caller may change what it gets. */
  async getModelList(enabledOnly = true, { forceRefresh = false } = {}): Promise<ModelListReply> {
    const path = this.buildPath(`/models?enabled_only=${enabledOnly}`)
    const cached = this.#cached.get(path)
    if (!forceRefresh && cached && cached.expiresAt > Date.now()) return copyReply(cached.reply)
    const running = forceRefresh ? undefined : this.#running.get(path)
    return copyReply(await (running ?? this.#request(path)))
  }

  /** Forgets running requests, too: whoever waits for them gets their answer, but nobody else. */
  clearModelListCache(): void {
    this.#cached.clear()
    this.#running.clear()
  }

  #request(path: string): Promise<ModelListReply> {
    const request = this.#ask(path, () => this.#running.get(path) === request)
    this.#running.set(path, request)
    return request
  }

  /** A later request, or an emptied cache, makes this one's answer old. */
  async #ask(path: string, isCurrent: () => boolean): Promise<ModelListReply> {
    try {
      const reply = (await this.client.get(path, { timeout: TIMEOUT_MS })) as ModelListReply
      if (isCurrent() && isUsableReply(reply)) {
        this.#cached.set(path, { reply: copyReply(reply), expiresAt: Date.now() + CACHED_FOR_MS })
      }
      return reply
    } finally {
      if (isCurrent()) this.#running.delete(path)
    }
  }
}

export function isUsableReply(reply: ModelListReply): reply is { data: { models: ChatModel[] } } {
  return reply.status === 200 && Array.isArray(reply.data?.models)
}

function copyReply(reply: ModelListReply): ModelListReply {
  const { data } = reply
  if (!data) return { ...reply }
  const models = Array.isArray(data.models) ? data.models.map(copyModel) : data.models
  return { ...reply, data: { ...data, ...(models && { models }) } }
}

function copyModel(model: ChatModel): ChatModel {
  const { aliases, input_modalities: modalities } = model
  return {
    ...model,
    ...(Array.isArray(aliases) && { aliases: [...aliases] }),
    ...(Array.isArray(modalities) && { input_modalities: [...modalities] }),
  }
}
