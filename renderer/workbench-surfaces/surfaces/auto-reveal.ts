/*
 * Keeps account of panels that opened by themselves and of those the user has put away. Both
 * operations leave the given memory untouched and answer the next one. Dismissing finds the scope
 * through the recorded activation, so recording has to come first.
 */
import type { SurfaceActivation, SurfaceAutoReveal } from './surface-types.ts'

export const MAX_CONSUMED_INTENTS = 256
export const MAX_DISMISSED_SCOPES = 128

/** Remembers that a panel has opened by itself. */
export function recordSurfaceActivation(
  memory: SurfaceAutoReveal | undefined,
  activation: SurfaceActivation,
): SurfaceAutoReveal {
  const { consumedIntentIds, dismissedScopeIds, activations } = memory ?? NOTHING
  // A panel has one activation at most: a newer one replaces the former and goes to the end.
  return {
    consumedIntentIds: appendBoundedId(consumedIntentIds, activation.intentId, MAX_CONSUMED_INTENTS),
    dismissedScopeIds,
    activations: [...activations.filter(({ surfaceId }) => surfaceId !== activation.surfaceId), activation],
  }
}

/** The user has put a panel away. What it had opened for won't open it again. */
export function dismissSurfaceActivation(
  memory: SurfaceAutoReveal | undefined,
  id: string,
): SurfaceAutoReveal | undefined {
  const activation = memory?.activations.findLast(({ surfaceId }) => surfaceId === id)
  // A panel that did not open by itself changes nothing, and the same object comes back.
  if (!memory || !activation) return memory
  const dismissedScopeIds = appendBoundedId(memory.dismissedScopeIds, activation.scopeId, MAX_DISMISSED_SCOPES)
  return { ...memory, dismissedScopeIds }
}

const NOTHING: SurfaceAutoReveal = { consumedIntentIds: [], dismissedScopeIds: [], activations: [] }

function appendBoundedId(ids: readonly string[], id: string, limit: number): string[] {
  // A known id moves to the end, and the oldest fall out at the front. With a limit of 3, a, b, c
  // and again a give b, c, a; then d gives c, a, d.
  return [...ids.filter((known) => known !== id), id].slice(-limit)
}
