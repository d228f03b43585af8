/*
 * Takes snapshots of the window's focus, visibility, bounds, pointer and colour scheme, and
 * reports one when it differs from the last told. Window events and a timer started by pointer
 * moves all lead to the same check. Reading and watching share the pointer, which stays at 0, 0
 * until a watch has seen a move.
 */
import type { PageState } from './wire.ts'

const POINTER_REST_MS = 100

export interface PageStateWatch {
  read(): PageState
  /** Tells whenever it has changed. */
  watch(report: (state: PageState) => void): void
}

export function createPageStateWatch(): PageStateWatch {
  let pointer = { x: 0, y: 0 }

  function read(): PageState {
    return {
      focused: document.hasFocus(),
      visible: document.visibilityState === 'visible',
      outer: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      inner: { width: innerWidth, height: innerHeight },
      pointer,
      dark:
        document.readyState === 'complete' ? getComputedStyle(document.documentElement).colorScheme === 'dark' : null,
    }
  }

  return {
    read,
    watch(report) {
      // No JSON text is empty, so the first look reports whatever it finds.
      let told = ''
      let isPointerResting = true
      const look = () => {
        const state = read()
        const text = JSON.stringify(state)
        if (text !== told) report(state)
        told = text
      }
      for (const event of ['focus', 'blur', 'resize', 'load']) window.addEventListener(event, look)
      document.addEventListener('visibilitychange', look)
      // No event tells that a window was moved either, but the pointer is seldom far when it is.
      window.addEventListener(
        'pointermove',
        (event) => {
          pointer = { x: event.screenX, y: event.screenY }
          // Moves at 0, 40 and 90 ms lead to one look at about 100 ms, which reads the position of
          // the last.
          if (!isPointerResting) return
          isPointerResting = false
          setTimeout(() => {
            isPointerResting = true
            look()
          }, POINTER_REST_MS)
        },
        { capture: true, passive: true },
      )
    },
  }
}
