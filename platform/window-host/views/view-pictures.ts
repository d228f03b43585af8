import type { ServerResponse } from 'node:http'
import { once } from 'node:events'
import type { DevtoolsSession } from '../devtools/session.ts'
import { VIEW_CHANGE, VIEW_HEAD_LENGTH, VIEW_PICTURE, type ViewChange } from '../in-page/wire.ts'

/** One page's window onto a tab. */
export interface Viewer {
  tell(change: ViewChange): void
  end(): void
}

/** Sends a tab's pictures to whoever watches it. While nobody does, or nothing moves, there is nothing to do. */
export interface ViewPictures {
  /** `left` is called once the page has stopped reading, whoever ended it. */
  add(response: ServerResponse, left: () => void): Viewer
}

export function createViewPictures(session: DevtoolsSession, complain: (error: unknown) => void): ViewPictures {
  const watching = new Set<ServerResponse>()
  let isRunning = false
  let hasDocument = false
  let starts = 0
  let unread = 0
  /** What the last picture shows may not be how the tab looks now. */
  let isDoubtful = false
  let nextTry: NodeJS.Timeout | undefined

  /** Fails as long as the tab has no document, and for a moment after one has come from another process. */
  async function start(): Promise<void> {
    if (isRunning || watching.size === 0) return
    isRunning = true
    // Its first picture may still be black.
    isDoubtful = true
    const own = ++starts
    try {
      await session.send('Page.startScreencast', { format: 'jpeg', quality: PICTURE_QUALITY })
    } catch {
      // Another start may have taken its place.
      if (own !== starts || !isRunning) return
      isRunning = false
      if (hasDocument) nextTry = setTimeout(() => void start(), NEXT_TRY_MS)
    }
  }

  function stop(): void {
    clearTimeout(nextTry)
    if (!isRunning) return
    isRunning = false
    session.send('Page.stopScreencast').catch(complain)
  }

  /** A tab that is photographed draws itself anew, and so sends a picture to all. The photograph isn't needed. */
  async function drawAgain(): Promise<void> {
    isDoubtful = false
    await session.send('Page.captureScreenshot', { format: 'jpeg', quality: 0, optimizeForSpeed: true })
  }

  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    const picture = Buffer.from(data, 'base64')
    unread += 1
    // The engine drops what comes now, even when nothing follows.
    if (unread >= MAX_UNREAD) isDoubtful = true
    // It goes on when all have the picture: a slow page gets fewer of them, and never old ones.
    Promise.all([...watching].map((response) => write(response, VIEW_PICTURE, picture)))
      .then(async () => {
        unread -= 1
        await session.send('Page.screencastFrameAck', { sessionId })
        if (unread === 0 && isDoubtful && isRunning) await drawAgain()
      })
      .catch(complain)
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    hasDocument = true
    // It may come from another process, of which the engine sends nothing by itself.
    stop()
    void start()
  })
  session.on('Inspector.targetCrashed', () => {
    clearTimeout(nextTry)
    isRunning = false
    hasDocument = false
  })

  return {
    add(response, left) {
      watching.add(response)
      response.on('error', () => {})
      response.once('close', () => {
        watching.delete(response)
        if (watching.size === 0) stop()
        left()
      })
      // One that comes later needs a picture too, even when the page rests.
      stop()
      void start()
      return {
        tell: (change) => void write(response, VIEW_CHANGE, Buffer.from(JSON.stringify(change))),
        end: () => void response.end(),
      }
    },
  }
}

const PICTURE_QUALITY = 85
const NEXT_TRY_MS = 50
/** Of the engine: so many pictures may be on their way. */
const MAX_UNREAD = 3

async function write(response: ServerResponse, kind: number, bytes: Buffer): Promise<void> {
  if (response.writableEnded || response.destroyed) return
  const head = Buffer.alloc(VIEW_HEAD_LENGTH)
  head.writeUInt8(kind)
  head.writeUInt32BE(bytes.length, 1)
  response.write(head)
  if (!response.write(bytes)) await Promise.race([once(response, 'drain'), once(response, 'close')]).catch(() => {})
}
