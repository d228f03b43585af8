import { createHoldList } from './hold-list.ts'

/**
 * Views that the shell draws over the page, such as the built-in browser, would hide what floats there. They step
 * aside while anybody holds them down.
 */
export const { isHeld: isNativeSurfaceOccluded, acquire: acquireNativeSurfaceHold } = createHoldList()
