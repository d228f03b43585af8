import { getLogger } from '../../shell/diagnostics/logger.ts'
import { SURFACE_STATE_KEY, SurfaceStatePersistence } from './stored-surface-state.ts'
import { createSurfaceDefinition, SurfaceDefinitionRegistry } from './surface-definitions.ts'
import { SURFACE_KINDS } from './surface-kinds.ts'
import { WorkbenchSurfaceManager } from './surface-manager.ts'
import type { SurfaceKind } from './surface-types.ts'

/** The panels of one screen, over the page's storage. `dispose` ends it. */
export function createWorkbenchSurfaceManager(storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage): {
  manager: WorkbenchSurfaceManager
  dispose: () => void
} {
  const registry = new SurfaceDefinitionRegistry()
  for (const kind of Object.keys(SURFACE_KINDS)) registry.register(createSurfaceDefinition(kind as SurfaceKind))
  const persistence = new SurfaceStatePersistence(storage, getLogger('ConversationSurfaceDiagnostics'))
  const manager = new WorkbenchSurfaceManager({ registry, persistence, clock: Date })

  const listening = new AbortController()
  window.addEventListener('storage', ({ key }) => key === SURFACE_STATE_KEY && manager.readAgain(), {
    signal: listening.signal,
  })
  return {
    manager,
    dispose() {
      listening.abort()
      manager.dispose()
    },
  }
}
