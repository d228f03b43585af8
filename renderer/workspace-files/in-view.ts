export interface ViewObserver {
  /** Tells whether the user sees the element, or nearly so, now and after each change. Answers how to stop. */
  observe(element: Element, onChange: (isInView: boolean, place: DOMRectReadOnly) => void): () => void
  end(): void
}

/**
 * Elements also count as seen within `margin`, written as in CSS, of the area that scrolls them. When more than
 * `mostInOneFrame` come into view, those farther out are told in the next frames. Answers nothing where the page can't
 * know.
 */
export function createViewObserver(margin: string, mostInOneFrame = Infinity): ViewObserver | undefined {
  if (!('IntersectionObserver' in window)) return undefined
  const listeners = new Map<Element, (isInView: boolean, place: DOMRectReadOnly) => void>()
  const observer = new IntersectionObserver(
    (changes) => {
      const latest = [...new Map(changes.map((change) => [change.target, change])).values()]
      const waiting = latest
        .filter(({ isIntersecting }) => isIntersecting)
        .sort(middleFirst)
        .slice(mostInOneFrame)
      for (const change of latest) {
        if (waiting.includes(change)) askAgain(change.target)
        else listeners.get(change.target)?.(change.isIntersecting, change.boundingClientRect)
      }
    },
    // One counts at the edge of the window, the other at the edge of whatever scrolls inside it.
    { rootMargin: margin, scrollMargin: margin },
  )
  return {
    observe(element, onChange) {
      listeners.set(element, onChange)
      observer.observe(element)
      return () => {
        listeners.delete(element)
        observer.unobserve(element)
      }
    },
    end: () => observer.disconnect(),
  }

  /** The engine tells of a new element after the next frame, wherever it is by then. */
  function askAgain(element: Element): void {
    observer.unobserve(element)
    if (listeners.has(element)) observer.observe(element)
  }
}

function middleFirst(a: IntersectionObserverEntry, b: IntersectionObserverEntry): number {
  const distance = ({ top, bottom }: DOMRectReadOnly) => Math.abs(top + bottom - window.innerHeight)
  return distance(a.boundingClientRect) - distance(b.boundingClientRect)
}
