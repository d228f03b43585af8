import type { Component } from 'vue'

/** A screen of the market with what stands behind it. Each has a file in `scenes/`, after which it is named. */
export interface Scene {
  /** In which states it can be seen. The first one is the usual one. */
  readonly states: readonly string[]
  open(state: string): Component
  /** What is pressed one after the other until the state is reached, as selectors. */
  presses?(state: string): readonly string[]
}

/** Presses each as soon as it is there, and marks the page when all is done. */
export async function reachState(presses: readonly string[]): Promise<void> {
  for (const selector of presses) (await appearing(selector)).click()
  // What comes of the last one is drawn.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  document.body.dataset.reached = ''
}

function appearing(selector: string): Promise<HTMLElement> {
  return new Promise((resolve) => {
    const look = () => {
      const element = document.querySelector<HTMLElement>(selector)
      if (element) resolve(element)
      else requestAnimationFrame(look)
    }
    look()
  })
}
