import { defineAsyncComponent } from 'vue'

/** Most of the screen's code is about reading what was said, which the beginning of a conversation doesn't need. */
export const TimelineRegion = defineAsyncComponent(loadTimelineRegion)

/** Addresses of conversations wait for it, so that nothing on the screen comes late. */
export function loadTimelineRegion() {
  return import('./TimelineRegion.vue')
}
