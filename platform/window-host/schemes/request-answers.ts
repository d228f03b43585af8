/*
 * Turns a paused engine request into an answer: a redirect, a preflight answer, or what the
 * handler of the scheme returns. Handler calls, including the reading of the body, race against a
 * time limit. Full media answers are held under their canonical address, and later ranges are cut
 * from them without asking the handler again.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { HostSchemes } from '../../../shell/host/desktop-host.ts'
import {
  canonicalRequest,
  cutRange,
  preflightAnswer,
  readAnswer,
  type EngineAnswer,
  type EngineRequest,
} from './engine-answers.ts'
import type { EngineUrls } from './engine-urls.ts'
import { createMediaBodies } from './media-bodies.ts'

export type SchemeHandler = Parameters<HostSchemes['handle']>[1]

export interface RequestAnswersOptions {
  handlers: ReadonlyMap<string, SchemeHandler>
  urls: EngineUrls
  timeLimitMs?: number
}

/** Rejects when there is no answer: no handler, a failed one, or one that took too long. */
export type AnswerRequest = (
  request: EngineRequest,
  resourceType: Protocol.Network.ResourceType,
) => Promise<EngineAnswer>

export function createRequestAnswers({ handlers, urls, timeLimitMs = 60_000 }: RequestAnswersOptions): AnswerRequest {
  const mediaBodies = createMediaBodies()

  return async (engineRequest, resourceType) => {
    const request = canonicalRequest(engineRequest, urls)
    const range = request.headers.get('range')
    const isMedia = resourceType === 'Media'
    if (isMedia && !engineRequest.url.startsWith('https:')) return redirect(urls.toEngineUrl(engineRequest.url))
    const preflight = preflightAnswer(request, urls)
    if (preflight) return preflight

    async function askHandler(): Promise<EngineAnswer> {
      // `protocol` ends in a colon, while the handlers are keyed by the bare scheme.
      const handler = handlers.get(new URL(request.url).protocol.slice(0, -1))
      if (!handler) throw new Error('No handler is installed for this scheme')
      // The body is read in here so that the time limit of the caller covers it as well as the
      // handler.
      return readAnswer(await handler(request), urls, resourceType === 'Document')
    }

    // `bytes=524288-` continues a file; `bytes=0-` or no range starts anew, so that a changed file
    // is noticed.
    const isContinued = isMedia && range !== null && !/=\s*0-/.test(range)
    const held = isContinued ? mediaBodies.find(request.url) : undefined
    const answer = held ?? (await within(timeLimitMs, askHandler()))
    // Holding an answer that was just found restarts its idle time, so a file stays in memory
    // while it is being played. What is held is the whole answer, before the cut.
    if (isMedia && range && answer.status === 200) mediaBodies.hold(request.url, answer)
    return cutRange(answer, range, isMedia ? MEDIA_SLICE_BYTES : undefined)
  }
}

/** Holds the debugging pipe for some 12 ms. */
const MEDIA_SLICE_BYTES = 512 * 1024

/** Under an address of another scheme players take the first piece of a file for all of it. */
function redirect(url: string): EngineAnswer {
  return { status: 307, headers: [{ name: 'location', value: url }], body: Buffer.alloc(0) }
}

async function within<T>(timeMs: number, work: Promise<T>): Promise<T> {
  const timer = new AbortController()
  // Without `ref: false` a pending limit would keep the process alive.
  const late = delay(timeMs, undefined, { signal: timer.signal, ref: false }).then(() => {
    throw new Error(`The handler has not answered within ${timeMs} ms`)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    // Aborting makes `late` reject, which goes unnoticed because the race already listens to it.
    // The work itself isn't cancelled when the time is up.
    timer.abort()
  }
}
