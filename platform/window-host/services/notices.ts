import type { Cancelable, Off } from '../../../shell/host/desktop-host.ts'

export interface Notices<Events extends Record<string, unknown[]>> {
  /** Each call adds a listener of its own, also for a function that listens already. */
  on<Name extends keyof Events>(event: Name, listener: (...details: Events[Name]) => void): Off
  raise<Name extends keyof Events>(event: Name, ...details: Events[Name]): void
}

/** Listeners run in the order in which they came; one added or removed by a listener counts from the next notice. */
export function createNotices<Events extends Record<string, unknown[]>>(): Notices<Events> {
  const listeners: { [Name in keyof Events]?: { call(...details: Events[Name]): void }[] } = Object.create(null)

  return {
    on(event, listener) {
      const entry = { call: listener }
      listeners[event] = [...(listeners[event] ?? []), entry]
      return () => {
        listeners[event] = listeners[event]?.filter((other) => other !== entry)
      }
    },
    raise(event, ...details) {
      for (const { call } of listeners[event] ?? []) call(...details)
    },
  }
}

/** Answers whether a listener cancelled. */
export function raiseCancelable(raise: (event: Cancelable) => void): boolean {
  let cancelled = false
  raise({ preventDefault: () => void (cancelled = true) })
  return cancelled
}
