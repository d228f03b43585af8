export interface ViewObserver {
  /** Tells whether the user sees the element, or nearly so, now and after each change. Answers how to stop. */
  observe(element: Element, onChange: (isInView: boolean, place: DOMRectReadOnly) => void): () => void
  end(): void
}

/**
 * Elements also count as seen within `margin`, written as in CSS, of the area that scrolls them. Answers nothing where
 * the page can't know.
 */
export function createViewObserver(margin: string): ViewObserver | undefined {
  if (!('IntersectionObserver' in window)) return undefined
  const listeners = new Map<Element, (isInView: boolean, place: DOMRectReadOnly) => void>()
  const observer = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting, boundingClientRect } of changes) {
        listeners.get(target)?.(isIntersecting, boundingClientRect)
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
}
