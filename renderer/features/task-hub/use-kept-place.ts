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
  onActivated(() => comeBack(FRAMES))

  /** Entries around it take their height with the first picture, what they then uncover with a later one. */
  function comeBack(frames: number): void {
    if (!place?.entry.isConnected) return
    region.value?.scrollBy({ top: offsetOf(place.entry) - place.offset })
    if (frames > 0) requestAnimationFrame(() => comeBack(frames - 1))
  }
}

/** On a busy computer the engine looks late at what is in sight. Nobody scrolls before these are over. */
const FRAMES = 10
