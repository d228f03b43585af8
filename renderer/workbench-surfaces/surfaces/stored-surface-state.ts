import { listOrEmpty } from '@quillstead/types/untested-values'
import type { Logger } from '../../shell/diagnostics/logger.ts'
import { MAX_CONSUMED_INTENTS, MAX_DISMISSED_SCOPES } from './auto-reveal.ts'
import { hasSurfaceWorkspaceAuthority, stripTransientSurfaceInput } from './surface-input.ts'
import { isStoredWidthKind, isSurfaceKind, SURFACE_KINDS } from './surface-kinds.ts'
import type {
  PersistedSurfaceState,
  SurfaceActivation,
  SurfaceAutoReveal,
  SurfaceInput,
  SurfaceInstance,
  SurfaceSession,
  SurfaceViewState,
  SurfaceWidths,
} from './surface-types.ts'

/** The panels of all conversations, as the page's storage keeps them. */

export const SURFACE_STATE_KEY = 'quillstead.workbench.surface-state.v1'
const MAX_STORED_SESSIONS = 300
const MAX_ID_LENGTH = 512

type StoredSession = PersistedSurfaceState['sessions'][number]
type Parsed = Readonly<Partial<Record<string, unknown>>>

export class SurfaceStatePersistence {
  readonly #storage: Pick<Storage, 'getItem' | 'setItem'>
  readonly #logger: Pick<Logger, 'warn'>
  /** Most sessions are the same with each write. */
  readonly #texts = new WeakMap<SurfaceSession, string>()

  constructor(storage: Pick<Storage, 'getItem' | 'setItem'>, logger: Pick<Logger, 'warn'>) {
    this.#storage = storage
    this.#logger = logger
  }

  load(): PersistedSurfaceState {
    try {
      return decodeSurfaceState(JSON.parse(this.#storage.getItem(SURFACE_STATE_KEY) ?? 'null'))
    } catch (error) {
      this.#logger.warn('[Quillstead] ignored invalid Workbench Surface state', { error })
      return decodeSurfaceState(undefined)
    }
  }

  /** The newest session comes last. Of too many, or of more than there is room for, the oldest are forgotten. */
  save(sessions: Iterable<SurfaceSession>, widths: SurfaceWidths): void {
    const texts = [...sessions].filter(hasContent).map((session) => this.#textOf(session))
    const write = (limit: number) => {
      const kept = texts.slice(-limit).join(',')
      const text = `{"schemaVersion":1,"sessions":[${kept}],"widths":${JSON.stringify(widths)}}`
      this.#storage.setItem(SURFACE_STATE_KEY, text)
    }
    try {
      write(MAX_STORED_SESSIONS)
    } catch {
      try {
        write(MAX_STORED_SESSIONS / 2)
      } catch (error) {
        this.#logger.warn('The panels could not be stored', { error })
      }
    }
  }

  #textOf(session: SurfaceSession): string {
    const text = this.#texts.get(session) ?? JSON.stringify(storedSession(session))
    this.#texts.set(session, text)
    return text
  }
}

/** Takes what can be used, and drops the rest piece by piece. */
export function decodeSurfaceState(value: unknown): PersistedSurfaceState {
  if (!isRecord(value) || value.schemaVersion !== 1) return { schemaVersion: 1, sessions: [], widths: {} }
  return {
    schemaVersion: 1,
    sessions: listOrEmpty(value.sessions).flatMap(decodeSession),
    widths: decodeWidths(value.widths),
  }
}

export function decodeSurfaceAutoReveal(value: unknown, keptIds: ReadonlySet<string>): SurfaceAutoReveal | undefined {
  if (!isRecord(value)) return undefined
  const ids = (list: unknown, limit: number) =>
    [...new Set(listOrEmpty(list).map(boundedSurfaceId))].filter((id) => id !== '').slice(-limit)
  const consumedIntentIds = ids(value.consumedIntentIds, MAX_CONSUMED_INTENTS)
  const dismissedScopeIds = ids(value.dismissedScopeIds, MAX_DISMISSED_SCOPES)
  const activations = listOrEmpty(value.activations).flatMap((each): SurfaceActivation[] => {
    if (!isRecord(each)) return []
    const [surfaceId, intentId, scopeId] = [each.surfaceId, each.intentId, each.scopeId].map(boundedSurfaceId)
    return surfaceId && intentId && scopeId && keptIds.has(surfaceId) ? [{ surfaceId, intentId, scopeId }] : []
  })
  const isEmpty = consumedIntentIds.length + dismissedScopeIds.length + activations.length === 0
  return isEmpty ? undefined : { consumedIntentIds, dismissedScopeIds, activations }
}

function hasContent({ instances, autoReveal }: SurfaceSession): boolean {
  return autoReveal !== undefined || instances.some(({ restorable }) => restorable)
}

function storedSession({ conversationId, instances, autoReveal }: SurfaceSession): StoredSession {
  const kept = instances
    .filter(({ restorable, lifecycle }) => restorable && lifecycle !== 'closed')
    .map(({ error: _error, input, ...instance }): SurfaceInstance => {
      const { payload: _payload, ...lasting } = stripTransientSurfaceInput(input)
      return { ...instance, input: lasting, lifecycle: 'suspended', dirty: false }
    })
  return { conversationId, instances: kept, ...(autoReveal && { autoReveal }) }
}

function decodeSession(value: unknown): StoredSession[] {
  if (!isRecord(value)) return []
  const { conversationId } = value
  if (typeof conversationId !== 'string' || !Array.isArray(value.instances)) return []
  const instances = value.instances.flatMap((instance) => decodeInstance(instance, conversationId))
  const autoReveal = decodeSurfaceAutoReveal(value.autoReveal, new Set(instances.map(({ id }) => id)))
  return [{ conversationId, instances, ...(autoReveal && { autoReveal }) }]
}

function decodeInstance(value: unknown, conversationId: string): SurfaceInstance[] {
  if (!isRecord(value)) return []
  const { id, kind, input, viewState } = value
  if (typeof id !== 'string' || !isSurfaceKind(kind) || !SURFACE_KINDS[kind].isReadBack) return []
  if (value.conversationId !== conversationId || !isRecord(input) || !isRecord(viewState)) return []
  if (input.kind !== kind || input.conversationId !== conversationId) return []
  const lasting = stripTransientSurfaceInput(input as unknown as SurfaceInput)
  if (!hasSurfaceWorkspaceAuthority(lasting)) return []
  return [
    { ...(value as unknown as SurfaceInstance), input: lasting, lifecycle: 'suspended', viewState: repair(viewState) },
  ]
}

function repair(viewState: Parsed): SurfaceViewState {
  const { zoom } = viewState
  return {
    ...viewState,
    navigation: listOrEmpty(viewState.navigation).filter((id) => typeof id === 'string'),
    zoom: typeof zoom === 'number' ? zoom : 1,
  }
}

function decodeWidths(value: unknown): SurfaceWidths {
  if (!isRecord(value)) return {}
  const isWidth = (width: unknown): width is number => typeof width === 'number' && Number.isFinite(width)
  const widths = Object.entries(value).filter(([kind, width]) => isStoredWidthKind(kind) && isWidth(width))
  // Files were once shown by the panel of artifacts.
  const legacy = isWidth(value.artifact) ? { 'files-preview': value.artifact } : {}
  return { ...legacy, ...(Object.fromEntries(widths) as SurfaceWidths) }
}

function boundedSurfaceId(value: unknown): string {
  const id = typeof value === 'string' ? value.trim() : ''
  return id.length > MAX_ID_LENGTH ? '' : id
}

function isRecord(value: unknown): value is Parsed {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
