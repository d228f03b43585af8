import { onBeforeUnmount, shallowRef, watch } from 'vue'
import { messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import type { ArtifactReadResult } from '../../model/artifact-repository.ts'

/** What a file turned out to hold. The former content shows until there is a new one. */
export function useParsedFile<Parsed>(
  read: () => ArtifactReadResult | null,
  parse: (read: ArtifactReadResult, lifetime: AbortSignal) => Promise<Parsed>,
) {
  const parsed = shallowRef<Parsed>()
  /** For the user; empty when all is well. */
  const failure = shallowRef('')
  let shown = new AbortController()

  watch(
    read,
    async (file, _, onCleanup) => {
      if (!file) return
      const lifetime = new AbortController()
      let isOver = false
      onCleanup(() => {
        isOver = true
        if (shown !== lifetime) lifetime.abort()
      })
      try {
        const result = await parse(file, lifetime.signal)
        if (isOver) return
        parsed.value = result
        failure.value = ''
        shown.abort()
        shown = lifetime
      } catch (error) {
        if (isOver || lifetime.signal.aborted) return
        // The former content would pass for that of the file.
        parsed.value = undefined
        failure.value = messageOf(error)
      }
    },
    { immediate: true },
  )
  onBeforeUnmount(() => shown.abort())
  return { parsed, failure }
}
