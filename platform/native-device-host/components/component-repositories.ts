import { unavailable } from '../errors.ts'
import type { ComponentReleaseSource, ComponentSourceOptions } from './component-releases.ts'

export interface BrowserComponentRepository {
  resolve(): Promise<{ root: string }>
}

export function createBrowserComponentRepository(
  _options: ComponentSourceOptions & { runtimeRoot: string },
): BrowserComponentRepository {
  return { resolve: unavailable('The browser component') }
}

export interface ManagedComponentRepositoryOptions {
  componentId: string
  executable: string
  repositoryRoot: string
  releaseSource: ComponentReleaseSource
}

export interface ManagedComponentRepository {
  resolve(): Promise<{ root: string; executablePath: string }>
}

export function createManagedComponentRepository(
  options: ManagedComponentRepositoryOptions,
): ManagedComponentRepository {
  return { resolve: unavailable(`The component "${options.componentId}"`) }
}
