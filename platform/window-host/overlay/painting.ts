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
  let isVisible = false
  let isBusy = false
  /** The display has one of this size. */
  let hasPicture = false
  let nextLook: NodeJS.Timeout | undefined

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
        // Without one the place has another size by now, and the next picture is whole.
        if (part && hasPicture) await floating.draw(part)
        // Windows that came to the front meanwhile lie above it.
        floating.raise()
        clearTimeout(nextLook)
        if (part) nextLook = setTimeout(() => void lookAgain().catch(complain), REST_MS).unref()
      }
    } finally {
      isBusy = false
    }
  }

  /** A busy engine leaves pictures out, perhaps the last one. A new start brings what there is to see. */
  async function lookAgain(): Promise<void> {
    await session.send('Page.stopScreencast')
    await session.send('Page.startScreencast', { format: 'png' })
  }

  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    newest = data
    session.send('Page.screencastFrameAck', { sessionId }).catch(complain)
    paint().catch(complain)
  })

  return {
    start: () => void lookAgain().catch(complain),
    place(place) {
      const { width, height } = place
      if (width !== size.width || height !== size.height) hasPicture = false
      size = { width, height }
      floating.place(place).catch(complain)
    },
    show() {
      isVisible = true
      paint().catch(complain)
    },
    stop: () => clearTimeout(nextLook),
  }
}

const REST_MS = 150
