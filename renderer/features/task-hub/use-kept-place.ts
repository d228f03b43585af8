import { onActivated, type Ref } from 'vue'
import { onBeforeRouteLeave } from 'vue-router'

/**
 * Shows the same entries again when the user comes back to a list that was kept alive. The browser forgets how far it
 * was scrolled, and how high those entries are that it hasn't drawn since.
 */
export function useKeptPlace(region: Readonly<Ref<HTMLElement | null>>, entries: string): void {
  let place: { entry: Element; offset: number } | undefined

  const offsetOf = (entry: Element) =>
    entry.getBoundingClientRect().top - (region.value?.getBoundingClientRect().top ?? 0)

  onBeforeRouteLeave(() => {
    const entry = [...(region.value?.querySelectorAll(entries) ?? [])].find(
      (each) => offsetOf(each) + each.clientHeight > 0,
    )
    place = entry && { entry, offset: offsetOf(entry) }
  })
  onActivated(() => {
    comeBack()
    // Entries around it take their height with the first picture, and what they then uncover with the second.
    requestAnimationFrame(() => {
      comeBack()
      requestAnimationFrame(comeBack)
    })
  })

  function comeBack(): void {
    if (place?.entry.isConnected) region.value?.scrollBy({ top: offsetOf(place.entry) - place.offset })
  }
}
