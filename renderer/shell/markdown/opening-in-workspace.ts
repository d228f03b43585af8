import { liesOutside } from '../support/lies-outside.ts'
import { translate } from '../text/translate.ts'
import type { LocalPathScope, MarkdownPlatformActions } from './surface-types.ts'

/** Ways to open things that tell the workspace with every path: the shell opens nothing without it, or outside of it. */
export function openingInWorkspace(actions: MarkdownPlatformActions, workspaceRoot = ''): MarkdownPlatformActions {
  type Open = MarkdownPlatformActions['openLocalPathInSystem']
  const checked =
    (open: Open) =>
    (path: string, scope: LocalPathScope = { workspaceRoot }) => {
      if (!scope.workspaceRoot) throw new Error(translate('desktop.shared.markdown.missingWorkspaceContext'))
      if (liesOutside(path, scope.workspaceRoot)) {
        throw new Error(translate('desktop.workspaceFiles.failure.outsideWorkspace', { path }))
      }
      return open(path, scope)
    }
  return {
    ...actions,
    openLocalPathInSystem: checked(actions.openLocalPathInSystem),
    revealLocalFileInManager: checked(actions.revealLocalFileInManager),
  }
}
