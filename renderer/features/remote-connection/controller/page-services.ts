import type { MessageKey } from '../../../shell/text/translate.ts'
import type {
  RemoteConnectionClient,
  RemoteConnectionRuntime,
  RemotePlatformItem,
} from '../runtime/page-runtime-types.ts'
import type { PageState } from './page-state.ts'

/** What all parts of the controller work with. */
export interface PageServices {
  page: PageState
  runtime: RemoteConnectionRuntime
  client: RemoteConnectionClient
  clock: PageClock
}

export interface PageClock {
  /** In milliseconds since 1970. */
  now(): number
  /** Answers how to cancel it. */
  schedule(callback: () => void, delayMs: number): () => void
}

export const WALL_CLOCK: PageClock = {
  now: () => Date.now(),
  schedule(callback, delayMs) {
    const timer = setTimeout(callback, delayMs)
    return () => clearTimeout(timer)
  },
}

/** What the user is told of a failure: its own words, where it has any. */
export function failureText({ client }: PageServices, error: unknown, fallback: MessageKey): string {
  return (error instanceof Error && error.message) || client.translate(fallback)
}

/** What telemetry learns of a platform. */
export function propertiesOf({ id, status, releaseState }: RemotePlatformItem) {
  return { platform_id: id, status, release_state: releaseState }
}
