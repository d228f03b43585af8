import { readonly, ref } from 'vue'

const isThere = ref(true)

/**
 * Whether a panel has a place of its own beside the conversation on the screen. Else it would lie over what one reads and
 * writes, so those that come by themselves wait behind their icon.
 */
export const hasPanelRoom = readonly(isThere)

/** The conversation's layout tells it. */
export function reportPanelRoom(hasRoom: boolean): void {
  isThere.value = hasRoom
}
