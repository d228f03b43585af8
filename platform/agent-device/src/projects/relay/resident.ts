/*
 * Keeps one setting per principal, whether this device serves their projects, and makes the relay
 * follow it. `begin` picks the principal, `hostedConfigure` writes the setting, and both then run
 * `look`, which reads it afresh and brings the served list and the hold into line.
 */
import { DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import type { ResidentRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import type { SharedProjects } from '../shared-projects.ts'
import type { RelayConnection } from './relay-connection.ts'

/** Whether this device is the home of its user's projects. They want it once, and it lasts. */
export interface Resident {
  handlers: Required<Pick<DeviceHandlers, 'hostedStatus' | 'hostedConfigure' | 'hostedAccount'>>
  /** Whose projects members reach from now on. */
  begin(principalId: string): void
  /** Called when a project has begun or ended. */
  look(): void
}

export interface ResidentDependencies {
  store: Store
  projects: Pick<SharedProjects, 'activeOf'>
  relay: Pick<RelayConnection, 'configure' | 'hold' | 'serve' | 'state'>
}

export function createResident({ store, projects, relay }: ResidentDependencies): Resident {
  let principal = ''
  // Set exactly while this holds the relay, so it also tells whether there is a hold to give back.
  let letGo: (() => void) | null = null

  function preference(): Omit<ResidentRow, 'principal'> {
    const row = store.first<ResidentRow>('SELECT * FROM resident WHERE principal = ?', principal)
    // Without a row the first change has to expect revision 0, and stores 1.
    return row ?? { is_enabled: 0, revision: 0 }
  }

  function look(): void {
    const isEnabled = preference().is_enabled === 1
    relay.serve(isEnabled ? projects.activeOf(principal).map(({ id }) => id) : [])
    // Runs again whenever projects change, so it must not take a second hold: only one could be
    // given back, and the relay would stay connected.
    if (isEnabled) letGo ??= relay.hold()
    else {
      letGo?.()
      letGo = null
    }
  }

  function status() {
    const { is_enabled, revision } = preference()
    return { enabled: is_enabled === 1, state: relay.state(), preferenceRevision: BigInt(revision) }
  }

  return {
    handlers: {
      hostedStatus: status,
      hostedConfigure({ enabled, expectedPreferenceRevision }) {
        const { revision } = preference()
        // Of two pages that both read revision 3, the first stores 4 and the second is refused
        // before anything is written.
        if (expectedPreferenceRevision !== BigInt(revision)) {
          throw new DeviceFailure('RUNTIME_CONFLICT', 'This setting has been changed meanwhile')
        }
        store.run('INSERT OR REPLACE INTO resident VALUES (?, ?, ?)', principal, Number(enabled), revision + 1)
        look()
        return status()
      },
      hostedAccount({ relayUrl, credential, service }) {
        relay.configure(credential === '' ? null : { url: relayUrl, credential, service })
        return status()
      },
    },
    begin(principalId) {
      principal = principalId
      look()
    },
    look,
  }
}
