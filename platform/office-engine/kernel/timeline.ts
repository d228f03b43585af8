import type { ScenePage, SceneStep } from '../scene-format.ts'

/** What the user has done on a page so far, oldest first. */
export type PlaybackHistory = readonly PlaybackAction[] | null

export interface PlaybackAction {
  /** "previous" takes the last step back; the other two begin the next one. */
  kind: 'click' | 'next' | 'previous'
  /** In milliseconds since the page came. */
  at: number
  /** Made while the clock stood still. Nobody would see the step then, so it shows its end at once. */
  isAtRest?: boolean
}

/** How much of each layer shows at a time, from 0 to 1. */
export function opacitiesAt(page: ScenePage, time: number, history: PlaybackHistory): number[] {
  const opacities: number[] = page.layers.map((_, layer) => (page.hidden.includes(layer) ? 0 : 1))
  for (const { step, start } of begunSteps(page.steps, history)) {
    for (const { layer, isShown, start: delay, duration } of step.effects) {
      const passed = time - start - delay
      if (passed < 0) continue
      const share = duration === 0 ? 1 : Math.min(1, passed / duration)
      opacities[layer] = isShown ? share : 1 - share
    }
  }
  return opacities
}

function begunSteps(steps: readonly SceneStep[], history: PlaybackHistory): { step: SceneStep; start: number }[] {
  const [first] = steps
  const begun = first?.isAutomatic ? [{ step: first, start: 0 }] : []
  const automatic = begun.length
  for (const { kind, at, isAtRest } of history ?? []) {
    if (kind !== 'previous') {
      const step = steps[begun.length]
      if (step) begun.push({ step, start: isAtRest ? -Infinity : at })
    } else if (begun.length > automatic) begun.pop()
  }
  return begun
}
