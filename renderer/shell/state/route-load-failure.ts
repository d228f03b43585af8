import { shallowReadonly, shallowRef } from 'vue'

/** A screen whose code could not be loaded. */
export class RouteChunkError extends Error {
  override readonly name = 'RouteChunkError'
  readonly chunk: string

  constructor(chunk: string, cause: unknown) {
    super(cause instanceof Error ? cause.message : `Loading ${chunk} failed`, { cause })
    this.chunk = chunk
  }
}

export interface RouteLoadFailure {
  error: unknown
  /** The layout that the screen would have stood in. */
  targetLayout: string | undefined
  /** Where the user wanted to go. */
  fullPath: string
}

const failure = shallowRef<RouteLoadFailure | null>(null)

/** The last navigation failed like this, and nothing has been shown since. */
export const routeLoadFailure = shallowReadonly(failure)

/** Makes a route's component of a dynamic import, so that its failure names the chunk. */
export function lazyRoute<Component>(chunk: string, load: () => Promise<Component>): () => Promise<Component> {
  return () =>
    load().catch((error: unknown) => {
      throw new RouteChunkError(chunk, error)
    })
}

export function recordRouteLoadFailure(record: RouteLoadFailure): void {
  failure.value = record
}

export function clearRouteLoadFailure(): void {
  failure.value = null
}

/** Goes once more where the user wanted to go, else to the path given. A further failure is recorded like the first. */
export async function retryRouteLoad(replace: (path: string) => Promise<unknown>, currentPath: string): Promise<void> {
  const path = failure.value?.fullPath ?? currentPath
  clearRouteLoadFailure()
  await replace(path)
}
