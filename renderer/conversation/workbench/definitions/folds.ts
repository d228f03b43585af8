import { computed, inject, type InjectionKey, provide, reactive, type WritableComputedRef } from 'vue'

/** What the user has unfolded or folded, by what it belongs to. */
export type Folds = Map<string, boolean>

const FOLDS: InjectionKey<Folds> = Symbol('folds')

/** Keeps folds for everything below the calling component, where rows come and go with the view. */
export function provideFolds(): void {
  provide(FOLDS, reactive(new Map()))
}

/** Elsewhere they hold for as long as the calling component. */
export function useFolds(): Folds {
  return inject(FOLDS, () => reactive(new Map()), true)
}

/** Whether this one thing is unfolded. */
export function useFold(key: () => string): WritableComputedRef<boolean> {
  const folds = useFolds()
  return computed({ get: () => folds.get(key()) ?? false, set: (isUnfolded) => void folds.set(key(), isUnfolded) })
}
