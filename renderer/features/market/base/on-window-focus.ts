import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from 'vue'

/** What the user did in another program may have changed something. Pages that are kept but not shown don't ask. */
export function onWindowFocus(look: () => void): void {
  const begin = () => window.addEventListener('focus', look)
  const end = () => window.removeEventListener('focus', look)
  onMounted(begin)
  onActivated(begin)
  onDeactivated(end)
  onBeforeUnmount(end)
}
