import { createHoldList } from './hold-list.ts'

/** Who keeps the user from working with the page, and why. The overlay words the reason of the last one. */
export const {
  holds: clientBlockingOverlays,
  isHeld: clientBlockingOverlayActive,
  acquire: acquireClientBlockingOverlay,
} = createHoldList()
