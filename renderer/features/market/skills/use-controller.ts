import { onScopeDispose, shallowRef, type ShallowRef, watch } from 'vue'

interface Controller<State> {
  subscribe(listener: (state: State) => void): unknown
  close(): void
}

/** A controller and its state. When one of `sources` changes another takes its place; the last one ends with the caller. */
export function useController<State, Own extends Controller<State>>(
  sources: (() => unknown)[],
  create: () => Own & Controller<State>,
  begin: (controller: Own) => unknown,
): { state: Readonly<ShallowRef<State>>; controller: () => Own } {
  const state = shallowRef<State>()
  let controller: Own | undefined
  watch(
    sources,
    () => {
      controller?.close()
      controller = create()
      controller.subscribe((next) => (state.value = next))
      begin(controller)
    },
    { immediate: true },
  )
  onScopeDispose(() => controller?.close())
  return { state: state as ShallowRef<State>, controller: () => controller! }
}
