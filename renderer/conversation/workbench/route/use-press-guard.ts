import { type Ref, watch } from 'vue'

/** As long as nobody can have read what has just appeared. */
const UNREAD_MILLISECONDS = 300

/**
 * Where one thing takes the place of another, a press that begins right after it was meant for the one before: a second
 * click must not decide the next question, nor an Enter that is still held send a message.
 */
export function usePressGuard(shown: Readonly<Ref<string>>) {
  let changedAt = Number.NEGATIVE_INFINITY
  let keyPressedAt = 0
  let isPointerEarly = false
  watch(shown, () => (changedAt = performance.now()), { flush: 'post' })

  const isEarly = (pressedAt: number) => pressedAt < changedAt + UNREAD_MILLISECONDS

  function notePointer({ timeStamp }: PointerEvent) {
    isPointerEarly = isEarly(timeStamp)
  }

  /** One without a count comes from the keyboard or a screen reader. */
  function guardClick(event: MouseEvent) {
    if (event.detail > 0 && isPointerEarly) swallow(event)
  }

  function guardKey(event: KeyboardEvent) {
    if (!event.repeat) keyPressedAt = event.timeStamp
    const isText = event.target instanceof HTMLTextAreaElement || event.target instanceof HTMLInputElement
    if (isEarly(keyPressedAt) && (event.key === 'Enter' || (event.key === ' ' && !isText))) swallow(event)
  }

  return { notePointer, guardClick, guardKey }
}

function swallow(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}
