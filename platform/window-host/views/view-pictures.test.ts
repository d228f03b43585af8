/*
 * Checks that a viewer who reads slowly still gets a tab's latest look after pictures in between
 * were dropped. `startTab` plays the engine: a picture is just a number as text, `paint` sends it
 * unless three are unacknowledged, and a screenshot paints the present look once more.
 */
import { PassThrough } from 'node:stream'
import type { ServerResponse } from 'node:http'
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { DevtoolsSession } from '../devtools/session.ts'
import { readPieces } from '../in-page/views/view-stream.ts'
import { createViewPictures } from './view-pictures.ts'

test('a page that reads slowly sees the end of a movement all the same', async () => {
  const tab = startTab()
  const pictures = createViewPictures(tab.session, (error) => expect.unreachable(String(error)))
  // With a mark of one byte each write reports a full buffer, so pictures are acknowledged only as
  // the reader drains them.
  const response = new PassThrough({ highWaterMark: 1 })
  const viewer = pictures.add(response as unknown as ServerResponse, () => {})

  // No acknowledgement can come within this loop: 1 to 3 are sent, 4 to 9 only change `look`. So 9
  // can arrive only by way of the screenshot.
  for (let look = 1; look <= 9; look++) tab.paint(look)
  const seen: string[] = []
  const reading = (async () => {
    const stream = PassThrough.toWeb(response).readable as unknown as ReadableStream<Uint8Array>
    for await (const { bytes } of readPieces(stream)) seen.push(new TextDecoder().decode(bytes))
  })()
  await vi.waitFor(() => expect(seen.at(-1)).toBe('9'))
  // Once nothing is under way, look 10 must come exactly once.
  await vi.waitFor(() => expect(tab.unread()).toBe(0))
  const count = seen.length
  tab.paint(10)
  await vi.waitFor(() => expect(seen.slice(count)).toEqual(['10']))
  viewer.end()
  await reading
})

/** As the engine does it: three pictures are on their way at most, and a tab that rests sends none. */
function startTab() {
  const events = new EventEmitter()
  let look = 0
  let unread = 0
  const paint = (next: number) => {
    look = next
    if (unread === 3) return
    unread += 1
    events.emit('Page.screencastFrame', { data: Buffer.from(String(look)).toString('base64'), sessionId: 1 })
  }
  const answers: Record<string, () => void> = {
    'Page.screencastFrameAck': () => void (unread -= 1),
    'Page.captureScreenshot': () => paint(look),
  }
  const session = {
    on: (name: string, listener: () => void) => events.on(name, listener),
    async send(method: string) {
      answers[method]?.()
      return {}
    },
  }
  return { session: session as unknown as DevtoolsSession, paint, unread: () => unread }
}
