import type { Component } from 'vue'

/** How an enclosing screen wants the states of what it holds to be shown. */
export interface ClientStatePresentation {
  /** Takes the properties `label` and `compact`. */
  loading?: Component
}

/** Under this key the screen provides it. */
export const CLIENT_STATE_PRESENTATION = 'client-state-presentation'
