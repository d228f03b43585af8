/*
 * Opens the dialog for lending device files to a project, backed by a fixed list of grants.
 * Whether the project prop is passed decides if something can be lent: left and empty go without
 * it, and empty has no grants either. The remaining states differ by their presses, apart from
 * failed, where choosing a resource throws.
 */
import { create } from '@bufbuild/protobuf'
import { DeviceResourceKind as Kind } from '@quillstead/agent-protocol/hosted_device_resource'
import { LocalDeviceInteractionStatusSchema } from '@quillstead/agent-protocol/local_device_resource'
import { defineComponent, h } from 'vue'
import ResourceAuthorizationsDialog from '../../../../renderer/features/shared-projects/resources/ResourceAuthorizationsDialog.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { grant, GRANTS, id } from '../sample-resources.ts'

const HISTORY = '[data-mode="history"]'
const CHOOSE = '[type="submit"]:enabled'
/**
 * Each list is a path through the dialog: control first opens the history, then expands a
 * collapsed grant, and only then can reach the buttons of its control.
 */
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  review: [CHOOSE, '[type="checkbox"]'],
  failed: [CHOOSE, '.quillstead-inline-alert--error'],
  history: [HISTORY],
  control: [HISTORY, 'li [aria-expanded="false"]', '.resource-control button:nth-child(2)'],
}

/** Lending files of this device to a project, and taking them back. */
export default {
  states: ['usual', 'review', 'failed', 'history', 'control', 'left', 'empty'],
  open(state) {
    const source = {
      history: async () => ({ entries: state === 'empty' ? [] : GRANTS, nextAfter: GRANTS.at(-1)!.grantId }),
      revoke: async () => GRANTS[3]!,
      interactionStatus: async () => paused(),
      takeOverInteraction: async () => paused(),
      resumeInteraction: async () => paused(),
    }
    const project = {
      async prepare() {
        if (state === 'failed') throw new Error('Nothing was chosen')
        return grant(1, Kind.DIRECTORY, 'Photos of the yard')
      },
      confirm: async () => GRANTS[0]!,
    }
    const name = 'Open studios at Rope Walk'
    const isOpen = state !== 'left' && state !== 'empty'
    // Spreading false adds no key, so the project prop is absent rather than undefined.
    return defineComponent(() => () => h(ResourceAuthorizationsDialog, { source, name, ...(isOpen && { project }) }))
  },
  presses: (state) => PRESSES[state] ?? [],
} satisfies Scene

/**
 * Answers the status request, the takeover and the resumption alike, so the interaction stays
 * paused at revision 3 whatever is pressed.
 */
function paused() {
  const status = { grantId: id(2), pauseRevision: 3n, paused: true, directlyPaused: true, phase: 1 }
  return create(LocalDeviceInteractionStatusSchema, { ...status, resumeAvailable: true })
}
