/*
 * Shows the maintenance panel for local replicas inside a padded settings column. What is mounted
 * is the same for every state; the states differ only in the selectors that presses looks up for
 * them.
 */
import { defineComponent, h } from 'vue'
import LocalReplicaMaintenancePanel from '../../../../renderer/features/shared-projects/maintenance/LocalReplicaMaintenancePanel.vue'
import { SampleMaintenanceDevice } from '../../../../renderer/features/shared-projects/maintenance/maintenance-device.fixture.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'

const OPEN = '.maintenance__actions button'
/**
 * Order matters: the nested .maintenance .maintenance selectors can match only once a panel has
 * appeared inside the first. The external-list entry stands twice because each entry is one step,
 * so it is no duplicate to tidy away.
 */
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  listed: [OPEN, 'li button'],
  removal: [
    OPEN,
    'li button:last-child',
    '.maintenance .maintenance li button:not(:disabled)',
    '.maintenance .maintenance .quillstead-button--danger:not(:disabled)',
    '[data-testid="discard-status"]:not(:disabled)',
    '[data-testid="external-list"]:not(:disabled)',
    '[data-testid="external-list"]:not(:disabled)',
  ],
}

/** What shared projects have left on this device, as the settings show it. */
export default {
  states: ['closed', 'listed', 'removal'],
  open() {
    // Every connection gets its own device.
    const connect = async () => new SampleMaintenanceDevice().client
    const style = { overflow: 'auto', height: '100%', padding: '24px max(24px, 50% - 360px)' }
    return defineComponent(
      () => () => h('div', { style }, [h('h1', 'Advanced'), h(LocalReplicaMaintenancePanel, { connect })]),
    )
  },
  presses: (state) => PRESSES[state] ?? [],
} satisfies Scene
