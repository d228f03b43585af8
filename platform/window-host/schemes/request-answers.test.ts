/*
 * Puts one handler behind a helper that builds requests as the page engine would, with the time
 * limit cut to 20 ms. The media cases count how often the handler runs, because later pieces
 * should come from the answer held in memory. The remaining cases cover a range asked for by
 * something other than a player, and handlers that stall.
 */
import type { Protocol } from 'devtools-protocol'
import { describe, expect, it, vi } from 'vitest'
import { createEngineUrls } from './engine-urls.ts'
import { createRequestAnswers, type SchemeHandler } from './request-answers.ts'

const FILE = 'https://local.quillstead-preview.invalid/film.mp4'

function answers(handler: SchemeHandler) {
  const answerRequest = createRequestAnswers({
    handlers: new Map([['quillstead-preview', handler]]),
    urls: createEngineUrls(new Set(['quillstead-preview'])),
    timeLimitMs: 20,
  })
  return (url: string, headers: Record<string, string>, resourceType: Protocol.Network.ResourceType = 'Media') => {
    const request = { url, headers, method: 'GET', initialPriority: 'High', referrerPolicy: 'no-referrer' } as const
    return answerRequest(request, resourceType)
  }
}

describe('media', () => {
  const film = Buffer.alloc(2_000_000, 'film')

  it('go in pieces, cut from one answer of the shell', async () => {
    const handler = vi.fn(async () => new Response(film))
    const ask = answers(handler)
    let received = 0
    // The next start follows from what has arrived, so the loop doesn't depend on the slice size.
    // With slices of 512 KiB, 2,000,000 bytes take four rounds, the last one 427,136 bytes long.
    while (received < film.length) {
      const piece = await ask(FILE, { Range: `bytes=${received}-` })
      expect(piece.status).toBe(206)
      const range = `bytes ${received}-${received + piece.body.length - 1}/${film.length}`
      expect(piece.headers).toContainEqual({ name: 'content-range', value: range })
      expect(piece.body.equals(film.subarray(received, received + piece.body.length))).toBe(true)
      received += piece.body.length
    }
    expect(handler).toHaveBeenCalledOnce()
  })

  it('are read anew from the beginning', async () => {
    const handler = vi.fn(async () => new Response(film))
    const ask = answers(handler)
    await ask(FILE, { Range: 'bytes=0-' })
    // The first answer is still held here, but a range from byte 0 passes it by.
    await ask(FILE, { Range: 'bytes=0-' })
    expect(handler).toHaveBeenCalledTimes(2)
  })
})

it('gives others the whole range that they ask for', async () => {
  const ask = answers(async () => new Response(Buffer.alloc(2_000_000)))
  expect((await ask(FILE, { Range: 'bytes=10-' }, 'Fetch')).body).toHaveLength(1_999_990)
})

it('gives up on a handler that never answers', async () => {
  await expect(answers(() => new Promise(() => {}))(FILE, {})).rejects.toThrow('not answered within 20 ms')
  // This response exists at once and only its body stalls, so the limit must cover the reading
  // too.
  const endless = new ReadableStream({ pull: () => new Promise(() => {}) })
  await expect(answers(async () => new Response(endless))(FILE, {})).rejects.toThrow('not answered within 20 ms')
})
