/*
 * Keeps a short list of toasts together with the timers that end them. `show` adds an entry, makes
 * room and starts a timer; `dismiss`, called from outside, by a timer or by `show`, removes entry
 * and timer together. The list is replaced and not changed in place, since a shallow ref reacts
 * only to a new value.
 */
import { shallowRef } from 'vue'
import type { Tone } from './tones.ts'

export type ToastTone = Tone | 'loading'

export interface ToastEntry {
  id: string
  title: string
  description?: string
  dismissible: boolean
  tone: ToastTone
}

export interface ToastRequest {
  /** A toast of the same id on screen is replaced. */
  id?: string
  title: string
  description?: string
  dismissible?: boolean
  tone?: ToastTone
  /** 0 keeps the toast until it is dismissed. */
  durationMs?: number
}

export interface ToastController {
  /** Oldest first. Reading the list follows its changes. */
  readonly toasts: readonly ToastEntry[]
  show(request: ToastRequest): string
  dismiss(id: string): void
  clear(): void
  dispose(): void
}

const DURATIONS_MS: Record<ToastTone, number> = { loading: 0, success: 4000, info: 5000, warning: 6000, error: 8000 }

export function createToastController({ maxCount = 3 }: { maxCount?: number } = {}): ToastController {
  // With 0, `show` would remove its own toast at once; below 0, its loop would never end on an
  // empty list.
  const limit = Math.max(1, maxCount)
  const toasts = shallowRef<readonly ToastEntry[]>([])
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  let generated = 0

  function dismiss(id: string) {
    clearTimeout(timers.get(id))
    timers.delete(id)
    toasts.value = toasts.value.filter((toast) => toast.id !== id)
  }

  function clear() {
    for (const timer of timers.values()) clearTimeout(timer)
    timers.clear()
    toasts.value = []
  }

  function show(request: ToastRequest) {
    const { title, description, dismissible = true, tone = 'info', durationMs = DURATIONS_MS[tone] } = request
    const id = request.id ?? `quillstead-toast-${++generated}`
    // Otherwise the old timer of this id would end the new toast early.
    dismiss(id)
    toasts.value = [...toasts.value, { id, title, ...(description ? { description } : {}), dismissible, tone }]
    while (toasts.value.length > limit) {
      const leaving = toasts.value.find((toast) => toast.tone !== 'loading') ?? toasts.value[0]
      if (leaving) dismiss(leaving.id)
    }
    // The new toast may just have made room itself, and then must leave no timer behind.
    const shown = toasts.value.some((toast) => toast.id === id)
    if (shown && durationMs > 0)
      timers.set(
        id,
        setTimeout(() => dismiss(id), durationMs),
      )
    return id
  }

  return {
    // A getter reads the ref each time; a plain property would keep the first, empty list.
    get toasts() {
      return toasts.value
    },
    show,
    dismiss,
    clear,
    dispose: clear,
  }
}
