import { computed, shallowRef } from 'vue'

/** Shows a list page by page, of which each tells where the next one begins. */
export function useCursorPages<Page extends { readonly nextAfter?: string }>(
  load: (after: string | undefined, signal: AbortSignal) => Promise<Page>,
) {
  const page = shallowRef<Page>()
  /** Where the pages up to this one begin. */
  const cursors = shallowRef<readonly (string | undefined)[]>([])

  async function show(next: readonly (string | undefined)[], signal: AbortSignal): Promise<void> {
    page.value = await load(next.at(-1), signal)
    cursors.value = next
  }

  return {
    page,
    hasPrevious: computed(() => cursors.value.length > 1),
    showFirst: (signal: AbortSignal) => show([undefined], signal),
    showNext: (signal: AbortSignal) => show([...cursors.value, page.value?.nextAfter], signal),
    showPrevious: (signal: AbortSignal) => show(cursors.value.slice(0, -1), signal),
  }
}
