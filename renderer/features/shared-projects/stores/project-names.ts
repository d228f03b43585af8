import { inject, type InjectionKey, provide } from 'vue'
import { useHostedProjectDirectoryStore } from './hosted-project-directory-store.ts'

type NameOf = (projectId: string) => string

const PROJECT_NAMES: InjectionKey<NameOf> = Symbol('names of shared projects')

/** For all screens below: what a project is called. Whoever has left it sees its id. */
export function provideProjectNames(): void {
  const directory = useHostedProjectDirectoryStore()
  provide(PROJECT_NAMES, (projectId) => directory.entries.find(({ id }) => id === projectId)?.name ?? projectId)
}

export function useProjectNames(): NameOf {
  return inject(PROJECT_NAMES, (projectId) => projectId)
}
