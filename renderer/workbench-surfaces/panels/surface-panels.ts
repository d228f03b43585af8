import { defineAsyncComponent } from 'vue'
import type { CanOpenSurface } from '../../conversation/workbench/definitions/surface-opening.ts'
import { isSurfaceKind } from '../surfaces/surface-kinds.ts'
import type { SurfaceKind } from '../surfaces/surface-types.ts'

/** The panels that there are, each loaded on first use. Others are neither offered nor opened. */
export const SURFACE_PANELS = {
  'tool-result': defineAsyncComponent(() => import('./ConversationToolResultSurface.vue')),
  activity: defineAsyncComponent(() => import('./ConversationActivitySurface.vue')),
  artifact: defineAsyncComponent(() => import('./ConversationArtifactSurface.vue')),
  'async-result': defineAsyncComponent(() => import('./ConversationAsyncResultSurface.vue')),
  browser: defineAsyncComponent(() => import('./ConversationBrowserSurface.vue')),
  computer: defineAsyncComponent(() => import('./ConversationComputerSurface.vue')),
  diff: defineAsyncComponent(() => import('./WorkbenchDiffSurface.vue')),
  files: defineAsyncComponent(() => import('./files-surface.ts')),
  image: defineAsyncComponent(() => import('./WorkbenchImageSurface.vue')),
  'mission-graph': defineAsyncComponent(() => import('../mission-graph/ConversationMissionGraphSurface.vue')),
  'skill-package': defineAsyncComponent(() => import('./ConversationSkillPackageSurface.vue')),
  subagent: defineAsyncComponent(() => import('./ConversationSubagentSurface.vue')),
  terminal: defineAsyncComponent(() => import('../terminal/WorkbenchTerminalSurface.vue')),
}

/** The one of the computer stays closed: it would cover the conversation, and marks on the screen tell the same. */
export function canShowSurface(kind: SurfaceKind): boolean {
  return kind !== 'computer' && Object.hasOwn(SURFACE_PANELS, kind)
}

/** Whether what a result names leads anywhere. */
export const canOpenTarget: CanOpenSurface = ({ kind, path, artifactId }) => {
  // What was delivered is among the files of the conversation.
  if (kind === 'artifact' || artifactId) return true
  if (kind === 'files' || kind === 'presentation' || kind === 'video') return Boolean(path)
  return isSurfaceKind(kind) && canShowSurface(kind)
}
