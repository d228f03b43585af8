import { onActivated, onDeactivated } from 'vue'

/** For pages that are kept while the user is elsewhere: called when they come back, but not for a new page. */
export function onReturn(look: () => unknown): void {
  let wasLeft = false
  onDeactivated(() => (wasLeft = true))
  onActivated(() => wasLeft && look())
}
