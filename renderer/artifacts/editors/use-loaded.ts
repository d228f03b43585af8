import { onBeforeUnmount, onMounted, shallowRef } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'

/**
 * Something that loads when a component shows, unless it is `known` by then. A failure stays until `load` is called again.
 */
export function useLoaded<Loaded>(name: string, loader: () => Promise<Loaded>, known?: Loaded) {
  const loaded = shallowRef(known)
  const hasFailed = shallowRef(false)
  let isGone = false

  async function load() {
    hasFailed.value = false
    try {
      const result = await loader()
      if (!isGone) loaded.value = result
    } catch (error) {
      getLogger(name).error('A part of the preview could not be loaded', error)
      hasFailed.value = true
    }
  }

  onMounted(() => known ?? load())
  onBeforeUnmount(() => (isGone = true))
  return { loaded, hasFailed, load }
}
