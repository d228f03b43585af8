import { onScopeDispose } from 'vue'

/** From then on a pause in somebody's writing may be used to exchange what they write in. */
const PAUSE_MS = 1000

/** Waits until nobody has typed for a moment, as long as the calling scope lives. */
export function useTypingPause() {
  const life = new AbortController()
  const { signal } = life
  let typedAt = -Infinity
  let isComposing = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const noteTyping = () => void (typedAt = performance.now())
  for (const event of ['keydown', 'input', 'compositionend']) {
    window.addEventListener(event, noteTyping, { capture: true, signal })
  }
  window.addEventListener('compositionstart', () => (isComposing = true), { capture: true, signal })
  window.addEventListener('compositionend', () => (isComposing = false), { capture: true, signal })

  /** Takes the place of whatever waits. */
  function whenQuiet(action: () => void): void {
    clearTimeout(timer)
    const missing = isComposing ? PAUSE_MS : typedAt + PAUSE_MS - performance.now()
    if (missing <= 0) action()
    else timer = setTimeout(() => whenQuiet(action), missing)
  }

  const cancel = () => clearTimeout(timer)
  onScopeDispose(() => {
    cancel()
    life.abort()
  })
  return { whenQuiet, cancel }
}
