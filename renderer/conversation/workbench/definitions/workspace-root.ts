import { inject, provide, type InjectionKey } from 'vue'

/** The folder in which the agent works, where there is one. */
export type WorkspaceRoot = () => string | undefined

const WORKSPACE_ROOT: InjectionKey<WorkspaceRoot> = Symbol('workspace root')

/** Tells everything below the calling component where the files lie that tools name. */
export function provideWorkspaceRoot(root: WorkspaceRoot): void {
  provide(WORKSPACE_ROOT, root)
}

export function useWorkspaceRoot(): WorkspaceRoot {
  return inject(WORKSPACE_ROOT, () => () => undefined, true)
}
