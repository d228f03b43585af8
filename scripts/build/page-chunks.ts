import path from 'node:path'
import type { Rolldown } from 'vite'

/**
 * Each file costs the start more than what it holds, so what is always loaded together lies in one: what every page
 * begins with; then what people who are signed in see first; and then what reads a conversation. Other screens that need
 * some of it find it loaded.
 */
export function pageChunks(root: string): Rolldown.CodeSplittingGroup[] {
  const chunk = (name: string, files: readonly string[]) => {
    const ids = new Set(files.map((file) => path.join(root, 'renderer', file)))
    return { name, test: (id: string) => ids.has(id) }
  }
  return [
    { name: 'start', tags: ['$initial'] },
    chunk('first-screen', [
      'conversation/workbench/route/ConversationWorkbenchRoute.vue',
      'conversation/catalog/ConversationCatalogNavigation.vue',
      'features/case-showcase/index.ts',
      'features/learning/GrowthHome.vue',
      'features/plugins/index.ts',
      'features/shared-projects/membership/DesktopSharedProjectJoinHost.vue',
      'features/shared-projects/sidebar/HostedProjectCatalogSection.vue',
      'model-connections/app-model-sources.ts',
    ]),
    chunk('conversation', [
      'conversation/workbench/route/TimelineRegion.vue',
      'features/task-hub/TaskHubToolResultPanel.vue',
      'shell/markdown/markdown-blocks.ts',
    ]),
  ]
}
