import { readonly, ref, type Ref, watch } from 'vue'

const MOMENT_MS = 300

/** Whether something has been so for a moment. What is over sooner would only flash on the screen. */
export function useLasting(isSo: () => boolean): Readonly<Ref<boolean>> {
  const isLasting = ref(false)
  watch(
    isSo,
    (isSoNow, _, onCleanup) => {
      isLasting.value = false
      if (!isSoNow) return
      const timer = setTimeout(() => (isLasting.value = true), MOMENT_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return readonly(isLasting)
}
