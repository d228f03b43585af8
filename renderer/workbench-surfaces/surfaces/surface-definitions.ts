import { hasSurfaceWorkspaceAuthority } from './surface-input.ts'
import { SURFACE_KINDS } from './surface-kinds.ts'
import type { SurfaceDefinition, SurfaceKind } from './surface-types.ts'

export class SurfaceDefinitionRegistry {
  readonly #definitions = new Map<SurfaceKind, SurfaceDefinition>()

  register(definition: SurfaceDefinition): void {
    const { kind, supportedModes } = definition
    if (this.has(kind)) throw new Error(`Surface definition already registered: ${kind}`)
    if (supportedModes.length === 0) throw new Error(`Surface definition requires at least one mode: ${kind}`)
    this.#definitions.set(kind, Object.freeze(definition))
  }

  resolve(kind: SurfaceKind): SurfaceDefinition {
    const definition = this.#definitions.get(kind)
    if (!definition) throw new Error(`Surface definition is not registered: ${kind}`)
    return definition
  }

  has(kind: SurfaceKind): boolean {
    return this.#definitions.has(kind)
  }

  list(): SurfaceDefinition[] {
    return [...this.#definitions.values()]
  }
}

export function createSurfaceDefinition(kind: SurfaceKind): SurfaceDefinition {
  const { titleKey, defaultWidth, supportedModes, requiredCapabilities, restorable, needsResource } =
    SURFACE_KINDS[kind]
  return {
    kind,
    titleKey,
    renderer: kind,
    supportedModes,
    requiredCapabilities,
    restorable,
    defaultWidth,
    canOpen: (input) =>
      input.kind === kind &&
      input.conversationId !== '' &&
      (!needsResource || Boolean(input.resourceId)) &&
      hasSurfaceWorkspaceAuthority(input),
    createState({ resourceId }) {
      if (!resourceId || kind === 'skill-package') return { navigation: [], zoom: 1 }
      return { navigation: [resourceId], selectedId: resourceId, zoom: 1 }
    },
  }
}
