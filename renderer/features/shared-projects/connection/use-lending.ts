/*
 * Holds the result of an asynchronous read together with whether it is open or has failed, and
 * lets only the latest read set them.
 */
import { ref, shallowRef } from 'vue'
import type { LocalDeviceResources } from '../hosted/lending/local-device-resources.ts'

/** What this device lends, which takes a moment to find out. */
export function useLending(read: () => Promise<LocalDeviceResources>) {
  const isOpen = ref(false)
  const hasFailed = ref(false)
  const source = shallowRef<LocalDeviceResources>()
  let reads = 0

  async function open(): Promise<void> {
    const current = ++reads
    isOpen.value = true
    hasFailed.value = false
    try {
      const found = await read()
      if (current === reads) source.value = found
    } catch {
      if (current === reads) hasFailed.value = true
    }
  }

  function close(): void {
    // Counting up makes a read still under way outdated, so it can't refill the source emptied
    // below.
    reads++
    isOpen.value = false
    hasFailed.value = false
    source.value = undefined
  }

  return { isOpen, hasFailed, source, open, close }
}
