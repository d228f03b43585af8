import { join } from 'node:path'

export interface ComponentStorage {
  repositoryRoot: string
}

/** Where the components live that are installed beside the application. */
export function resolveDesktopComponentStorage(runtimeRoot: string): ComponentStorage {
  return { repositoryRoot: join(runtimeRoot, 'components') }
}
