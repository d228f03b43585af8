import type { FileEntry, FileReference } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { inject, provide, reactive, readonly, shallowReadonly, shallowRef, type InjectionKey, type Ref } from 'vue'
import { emptyFileListPosition, type FileListPosition } from './file-list-position.ts'
import { FileQueryController, type FileQueryBinding } from './file-query-controller.ts'
import { FileQueryFailure } from './file-query-failure.ts'
import { FileReferenceWatch, type FileInvalidListener, type FileUpdatedListener } from './file-reference-watch.ts'
import { RecentValues } from './recent-values.ts'

/** What the page knows of the files that the signed-in identity may see. */
export interface FileQueryContext {
  readonly port: ProductFilePort
  /** Each reset brings a new one. */
  readonly controller: Readonly<Ref<FileQueryController>>
  /** Names the identity; null while nobody is signed in. */
  readonly partition: Readonly<Ref<string | null>>
  /** Forgets everything and starts over for another identity. */
  reset(partition: string | null): void
  /** Where a list was left. */
  position(key: string): FileListPosition
  /** The rows of a list that are open. */
  expanded(key: string): Set<string>
  /** Calls the listener with every reset and at the end. Answers how to stop. */
  onReset(listener: () => void): () => void
  /** Observes an open file, see `FileReferenceWatch`. Answers how to stop. */
  watchFile(reference: FileReference, onInvalid: FileInvalidListener, onUpdated?: FileUpdatedListener): () => void
  reconcileFile(reference: FileReference, signal?: AbortSignal): Promise<FileEntry>
  /** What these lists and files show may have changed. */
  invalidate(matches: (binding: FileQueryBinding) => boolean): void
  ensureFresh(): Promise<void>
  dispose(): void
}

export const fileQueryContextKey: InjectionKey<FileQueryContext> = Symbol('file-query-context')

export function createFileQueryContext(port: ProductFilePort): FileQueryContext {
  const watch = new FileReferenceWatch(port)
  const controller = shallowRef(new FileQueryController(port))
  const partition = shallowRef<string | null>(null)
  const positions = new RecentValues(MAX_REMEMBERED, () => reactive(emptyFileListPosition()))
  const expansions = new RecentValues(MAX_REMEMBERED, () => reactive(new Set<string>()))
  const resetListeners = new Set<() => void>()

  function forgetEverything() {
    partition.value = null
    positions.clear()
    expansions.clear()
    watch.dispose()
    controller.value.dispose()
    for (const listener of resetListeners) listener()
  }

  function requirePartition(): string {
    if (partition.value === null) throw new FileQueryFailure('failure.signedOut')
    return partition.value
  }

  /** Whoever computes something from what is remembered computes it anew after a reset. */
  function remembered<Value>(values: RecentValues<Value>, key: string): Value {
    void partition.value
    return values.get(key)
  }

  return {
    port,
    controller: shallowReadonly(controller),
    partition: readonly(partition),
    reset(next) {
      forgetEverything()
      controller.value = new FileQueryController(port)
      partition.value = next
    },
    position: (key) => remembered(positions, key),
    expanded: (key) => remembered(expansions, key),
    onReset(listener) {
      resetListeners.add(listener)
      return () => void resetListeners.delete(listener)
    },
    watchFile: (reference, onInvalid, onUpdated) => watch.acquire(requirePartition(), reference, onInvalid, onUpdated),
    reconcileFile: async (reference, signal) => watch.reconcile(requirePartition(), reference, signal),
    invalidate(matches) {
      controller.value.invalidate(matches)
      watch.invalidate(matches)
    },
    async ensureFresh() {
      await Promise.all([controller.value.ensureFreshActive(), watch.ensureFresh()])
    },
    dispose() {
      forgetEverything()
      resetListeners.clear()
    },
  }
}

export function provideFileQueryContext(context: FileQueryContext): void {
  provide(fileQueryContextKey, context)
}

export function useFileQueryContext(): FileQueryContext {
  const context = inject(fileQueryContextKey, undefined)
  if (!context) throw new Error('Authenticated file query context is missing')
  return context
}

const MAX_REMEMBERED = 64
