import type { InjectionKey, Ref } from 'vue'

/** Where somebody wants to read on. Another object asks anew for the same place. */
export interface StartingPoint {
  /** Counted from 1. */
  readonly line: number
}

/** Editors that show a text as it is written go there. */
export const STARTING_POINT: InjectionKey<Readonly<Ref<StartingPoint | undefined>>> = Symbol('starting-point')
