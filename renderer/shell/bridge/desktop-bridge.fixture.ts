/*
 * Stands in for the shell in tests: it records each command before answering it, and `emit` plays
 * the shell's events to the handlers registered through `on`. Importing it is enough to have the
 * globals restored after every test, others stubbed with `vi` included.
 */
import type { DesktopBridge, DesktopBridgeEvent } from '@quillstead/types/desktop-bridge'
import { afterEach, vi } from 'vitest'

export interface DesktopCall {
  command: string
  payload: unknown
}

afterEach(() => void vi.unstubAllGlobals())

/** Gives the page a shell, until the test ends, that answers every command with `answer`. */
export function installDesktopBridge(answer: (call: DesktopCall) => unknown = () => null) {
  const calls: DesktopCall[] = []
  const listeners = new Map<string, Set<(event: DesktopBridgeEvent) => void>>()
  const invokeResult = async (command: string, payload: unknown = {}) => {
    calls.push({ command, payload })
    // Inside an async function, an `answer` that throws becomes a rejected command.
    return answer({ command, payload })
  }
  const bridge: Partial<DesktopBridge> = {
    invokeResult,
    on(event, handler) {
      const handlers = listeners.get(event) ?? new Set()
      listeners.set(event, handlers.add(handler))
      return () => void handlers.delete(handler)
    },
  }
  vi.stubGlobal('__QUILLSTEAD_DESKTOP__', bridge)
  return {
    bridge,
    calls,
    emit(event: string, payload: unknown) {
      for (const handler of listeners.get(event) ?? []) handler({ event, payload })
    },
  }
}
