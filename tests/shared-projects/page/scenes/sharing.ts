/*
 * Draws the sharing dialog over a made-up workspace, one state at a time, with a sample device in
 * place of a real one. The state's name picks a phase number, a new device starts in that phase,
 * and the dialog receives it. Where the number alone is not enough, the device is adjusted before
 * the component is made.
 */
import { defineComponent, h } from 'vue'
import type { SampleFiles } from '../../../../renderer/features/shared-projects/hosted/files/workspace.fixture.ts'
import ProjectSharingDialog from '../../../../renderer/features/shared-projects/sharing/ProjectSharingDialog.vue'
import {
  SAMPLE_WORKSPACE,
  SampleSharingDevice,
} from '../../../../renderer/features/shared-projects/sharing/sharing-device.fixture.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'

/**
 * The keys also serve as the list of states. private and unavailable share phase 1 and differ by
 * the hook that open sets.
 */
const PHASES = {
  private: 1,
  choice: 2,
  review: 3,
  ready: 4,
  active: 5,
  stopping: 8,
  closed: 7,
  unavailable: 1,
} as const
type State = keyof typeof PHASES

const FILES: SampleFiles = {
  Photos: null,
  'Photos/yard.jpg': 'x'.repeat(84_213),
  Print: null,
  'Print/Poster A2.pdf': 'x'.repeat(31_877),
  'Print/Programme A5.pdf': 'x'.repeat(12_402),
  'Budget.xlsx': 'x'.repeat(9216),
  'Programme.md': 'x'.repeat(1840),
  'Welcome talk.pptx': 'x'.repeat(48_120),
}
const PRESSES: Partial<Record<State, readonly string[]>> = {
  choice: ['[type="checkbox"]'],
  closed: ['.retained-archive button', '.retained-history button', '.retained-history__conversations li'],
}

/** Sharing a workspace, from its name to what stays of it. */
export default {
  states: Object.keys(PHASES),
  open(state) {
    const device = new SampleSharingDevice(FILES, PHASES[state as State])
    // choice gets 0 and stopping gets 1; in other states the device keeps the value it came with.
    if (state === 'choice' || state === 'stopping') device.pendingRuns = state === 'stopping' ? 1 : 0
    if (state === 'unavailable') {
      device.tamper = () => {
        throw Object.assign(new Error('offline'), { code: 'UNAVAILABLE' })
      }
    }
    const workspace = { name: 'Open studios at Rope Walk', runtimeScopeId: SAMPLE_WORKSPACE }
    return defineComponent(() => () => h(ProjectSharingDialog, { workspace, device }))
  },
  presses: (state) => PRESSES[state as State] ?? [],
} satisfies Scene
