import { AgentRuntimeProjectionIntegrityError } from './projection-errors.ts'
import type { DurableProjector } from './projection-types.ts'

/** Makes projectors like the live one, for reading a conversation anew while the old reading still shows. */
export function createDefaultStagingFactory<Client>(
  live: DurableProjector,
  conversationId: string,
  client: Client,
): () => DurableProjector {
  const Projector = live.constructor as new (conversationId: string, client: Client) => Partial<DurableProjector>
  if (live.constructor === Object) {
    throw new AgentRuntimeProjectionIntegrityError('Agent Runtime projector requires an explicit staging factory')
  }
  return () => {
    const staged = new Projector(conversationId, client)
    if (staged === live || !staged.installSnapshot || !staged.apply || !staged.activeRunIds) {
      throw new AgentRuntimeProjectionIntegrityError(
        'Agent Runtime projector staging factory returned an invalid projector',
      )
    }
    return staged as DurableProjector
  }
}

/**
 * Lets the live projector take over everything that the staged one holds, in one step. Whoever has the live one sees the
 * new state from then on; the staged one is not used any more.
 */
export function replaceProjectorState(live: object, staged: object): void {
  if (live.constructor !== staged.constructor) refuse('staged projector has a different implementation')
  const members = Object.getOwnPropertyDescriptors(live)
  const names = Reflect.ownKeys(members)
  if (names.length !== Reflect.ownKeys(staged).length || !names.every((name) => Object.hasOwn(staged, name))) {
    refuse('staged projector state shape drifted')
  }
  if (!Object.values(members).every(({ writable }) => writable)) {
    refuse('live projector state cannot be atomically replaced')
  }
  Object.assign(live, staged)
}

function refuse(reason: string): never {
  throw new AgentRuntimeProjectionIntegrityError(`Agent Runtime ${reason}`)
}
