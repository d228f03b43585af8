import { computed } from 'vue'
import { modalLayerOpen } from '../kit/overlay-layer.ts'
import { clientBlockingOverlayActive } from '../state/client-blocking.ts'

/** True while something covers the page and must be dealt with first. */
export const isGlobalBlockingLayerActive = computed(() => modalLayerOpen.value || clientBlockingOverlayActive.value)
