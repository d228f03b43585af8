/*
 * Ties a component's scope to one list of the controller at a time. A watcher acquires a handle
 * for the wanted binding, the handle passes each state into a shallow ref, and the handle is
 * released when the binding changes or the scope ends.
 */
import { onScopeDispose, shallowReadonly, shallowRef, toValue, watch, type MaybeRefOrGetter, type Ref } from 'vue'
import {
  emptyFileQueryState,
  fileQueryBindingKey,
  type FileQueryBinding,
  type FileQueryController,
  type FileQueryHandle,
  type FileQueryState,
} from './file-query-controller.ts'

/** Keeps a view on the list that the binding names, and reads it when that is due. Without a binding there is none. */
export function useFileQuery(
  controller: MaybeRefOrGetter<FileQueryController>,
  binding: MaybeRefOrGetter<FileQueryBinding | null | undefined>,
): { state: Readonly<Ref<FileQueryState>>; loadMore(): Promise<void>; retry(): Promise<void> } {
  const state = shallowRef(emptyFileQueryState)
  let handle: FileQueryHandle | undefined

  function bind() {
    handle?.release()
    handle = undefined
    const wanted = toValue(binding)
    if (!wanted) {
      state.value = emptyFileQueryState
      return
    }
    handle = toValue(controller).acquire(wanted, (next) => (state.value = next))
    void handle.ensureFresh()
  }
  // The watcher compares this key and not the binding itself, so a new object that names the same
  // list keeps its handle.
  const bindingKey = () => {
    const wanted = toValue(binding)
    return wanted ? fileQueryBindingKey(wanted) : null
  }
  watch([() => toValue(controller), bindingKey], bind, { immediate: true })
  onScopeDispose(() => handle?.release())

  return {
    state: shallowReadonly(state),
    // The handle is looked up at the time of the call, so this reaches the current list; without
    // one it does nothing.
    loadMore: async () => handle?.loadMore(),
    retry: async () => handle?.retry(),
  }
}
