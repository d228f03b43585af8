/*
 * Gives for each kind of panel, state and language the input, width and content to show. All
 * panels begin with the same common part, and the kind then decides whether content travels as
 * payload in the input or beside it. The table of widths is also the list of kinds, so a new panel
 * starts there.
 */
import type { ActivityDetail } from '../../../renderer/conversation/projections/activity-detail.ts'
import type { MissionGraph } from '../../../renderer/conversation/projections/mission-graph.ts'
import type { SurfaceInput, SurfaceKind } from '../../../renderer/workbench-surfaces/surfaces/surface-types.ts'
import type { OrvandelBlock } from '../../../renderer/workbench-surfaces/tool-results/types/blocks.ts'
import { hostileActivity } from './hostile-activity.ts'
import { sampleActivity } from './sample-activity.ts'
import { SAMPLE_DIFF } from './sample-diff.ts'
import { sampleCoins, sampleImages } from './sample-images.ts'
import { sampleMission } from './sample-mission.ts'
import { SAMPLE_SKILL_DRAFT } from './sample-skill.ts'
import { SAMPLE_WORKSPACE } from './sample-terminals.ts'

export interface SamplePanel {
  readonly input: SurfaceInput
  readonly width: number
  readonly failure?: string
  readonly activity?: ActivityDetail
  readonly missionWorkspace?: MissionGraph
  readonly toolResult?: OrvandelBlock
}

/** As wide as in the pictures. */
const WIDTHS = {
  computer: 760,
  diff: 641,
  terminal: 561,
  subagent: 521,
  'mission-graph': 478,
  image: 640,
  activity: 420,
  'async-result': 440,
  'tool-result': 480,
  'skill-package': 680,
} satisfies Partial<Record<SurfaceKind, number>>

export type SampleKind = keyof typeof WIDTHS
export const SAMPLE_KINDS = Object.keys(WIDTHS) as SampleKind[]

/** Every panel knows the states "empty" and "failed"; some have more. */
export function samplePanel(kind: SampleKind, state: string, isChinese: boolean): SamplePanel {
  const resourceId = kind === 'skill-package' ? SAMPLE_SKILL_DRAFT : 'sample'
  // A terminal panel gets no resource id at all; the others do.
  const resource = kind === 'terminal' ? {} : { resourceId }
  const input: SurfaceInput = { kind, conversationId: 'sample', ...resource, ...SAMPLE_WORKSPACE }
  // "failed" only adds the failure, and the content is still filled in below. "empty" returns
  // before any content is added.
  const common = { input, width: WIDTHS[kind], ...(state === 'failed' && { failure: 'The panel broke' }) }
  if (state === 'empty') return common
  // Merges the payload into the input without touching the shared object, and leaves the key out
  // when there is none.
  const withPayload = (payload: SurfaceInput['payload']) => ({
    ...common,
    input: { ...input, ...(payload && { payload }) },
  })
  switch (kind) {
    case 'diff':
      return withPayload({ diff: state === 'invalid' ? 'no change' : SAMPLE_DIFF })
    case 'image':
      return withPayload({ images: sampleImages(isChinese) })
    case 'tool-result':
      return { ...common, toolResult: sampleCoins(isChinese, state === 'recognize' ? 'recognize' : 'market') }
    case 'mission-graph':
      // The width comes after the common part and so replaces 478 by 672 when a step is open.
      return {
        ...common,
        ...(state === 'node' && { width: 672 }),
        missionWorkspace: sampleMission(isChinese, { hasOpenNode: state === 'node' }),
      }
    // Covers the six kinds without a case of their own, including the terminal and the skill
    // package, which get an activity as well.
    default:
      return { ...common, activity: state === 'hostile' ? hostileActivity() : sampleActivity(isChinese) }
  }
}
