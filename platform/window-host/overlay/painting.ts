import type { Place } from '@quillstead/x11/displays'
import type { FloatingPicture } from '@quillstead/x11/floating-picture'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { PictureThread } from './picture-thread.ts'

/** Brings what a tab draws onto the display. */
export interface Painting {
  /** Once the tab has a document. */
  start(): void
  /** In pixels. */
  place(place: Place): void
  show(): void
  /** Settles once nothing of it is on the display. */
  hide(): Promise<void>
  stop(): void
}

export interface PaintingDependencies extends Pick<PictureThread, 'changedPart'> {
  session: DevtoolsSession
  floating: FloatingPicture
  complain(error: unknown): void
}

export function createPainting({ session, floating, changedPart, complain }: PaintingDependencies): Painting {
  let size = { width: 0, height: 0 }
  let newest: string | null = null
  let hasStarted = false
  let isVisible = false
  let isBusy = false
  /** The display has one of this size. */
  let hasPicture = false
  let nextLook: NodeJS.Timeout | undefined
  /** Since the tab last rested. */
  let pictures = 0
  let hasChanged = false

  /** Of pictures that come meanwhile only the last counts. */
  async function paint(): Promise<void> {
    if (isBusy || !isVisible) return
    isBusy = true
    try {
      for (let picture = newest; picture !== null; picture = newest) {
        newest = null
        const isFirst = !hasPicture
        hasPicture = true
        const part = await changedPart({ picture, ...size, isFirst, ways: await floating.ways() })
        // Without one the place has another size by now, or was hidden, and the next picture is whole.
        if (part && hasPicture) await floating.draw(part)
        hasChanged ||= part !== null
        // Windows that came to the front meanwhile lie above it.
        floating.raise()
      }
    } finally {
      isBusy = false
    }
  }

  /** Of several in a row the engine may have left out the last one. */
  function rest(): void {
    if (pictures > 1 && hasChanged) start()
    pictures = 0
    hasChanged = false
  }

  /** Brings what there is to see, and then each change. */
  function start(): void {
    restart().catch(complain)
  }

  async function restart(): Promise<void> {
    hasStarted = true
    await session.send('Page.stopScreencast')
    await session.send('Page.startScreencast', { format: 'png' })
  }

  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    newest = isVisible ? data : null
    pictures += 1
    clearTimeout(nextLook)
    nextLook = setTimeout(rest, REST_MS).unref()
    session.send('Page.screencastFrameAck', { sessionId }).catch(complain)
    paint().catch(complain)
  })

  return {
    start,
    place(place) {
      const { width, height } = place
      if (width !== size.width || height !== size.height) hasPicture = false
      size = { width, height }
      floating.place(place).catch(complain)
    },
    show() {
      if (isVisible) return
      isVisible = true
      // What has come meanwhile wasn't kept.
      if (hasStarted) start()
    },
    async hide() {
      isVisible = false
      hasPicture = false
      newest = null
      await floating.hide()
    },
    stop: () => clearTimeout(nextLook),
  }
}

const REST_MS = 150
