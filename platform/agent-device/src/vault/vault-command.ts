import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { isDeepStrictEqual } from 'node:util'
import { inPlainWords } from '@quillstead/desktop-host-storage/damaged-files'
import type { ConnectionList, VaultRequest } from '../../wire/vault-messages.ts'
import type { CredentialMetadata } from './credential-metadata.ts'
import { type CredentialVault, openCredentialVault, type ResolveRequest } from './credential-vault.ts'
import { vaultOnDemand, type VaultOnDemand } from './vault-database.ts'

/** What the application may ask of the vault, by the action of its command. The other fields are the arguments. */
const ACTIONS: ReadonlyMap<unknown, (vault: CredentialVault, command: never) => unknown> = new Map([
  // Nobody has to unlock this vault.
  action('prepare', () => ({})),
  action('status', (vault, { credentialRef }: Named) => vault.status(credentialRef)),
  action('list', (vault) => vault.list()),
  action('stage', (vault, command: Named & { secret: string; secretKind?: string }) => vault.stage(command)),
  action('reserve', (vault, { credentialRef }: Named) => vault.reserve({ credentialRef })),
  action('activate', (vault, { credentialRef, generation }: AtGeneration) => vault.activate(credentialRef, generation)),
  action('markInvalid', (vault, { credentialRef, generation }: AtGeneration) =>
    vault.markInvalid(credentialRef, generation),
  ),
  action('revoke', (vault, { credentialRef, replacedBy }: Named & { replacedBy?: string }) =>
    vault.revoke(credentialRef, replacedBy),
  ),
  action('updateOAuth', (vault, command: Named & { expectedGeneration: number; bundle: string }) =>
    vault.updateOAuth({ ...command, bundle: JSON.parse(command.bundle) as unknown }),
  ),
  action('resolve', (vault, command: ResolveRequest) => vault.resolve(command)),
  action('reportResult', (vault, command: { leaseId: string; outcome: string; errorCode?: string }) =>
    vault.reportResult(command),
  ),
  action('importLegacy', (vault, { metadata, secret }: { metadata: CredentialMetadata; secret: string | null }) => {
    vault.importLegacy(metadata, secret)
    return {}
  }),
  action('importStatus', (vault, { credentialRef, sourceGeneration }: Named & { sourceGeneration: number }) =>
    vault.importStatus(credentialRef, sourceGeneration),
  ),
  action('keepConnections', async (vault, { list }: { list: ConnectionList }) => {
    // What every start tells anew is known to be right. Loading what checks it takes longer than all else here.
    if (isDeepStrictEqual(list, vault.connections())) return {}
    const { connectedModels } = await import('./connected-models.ts')
    connectedModels(list)
    vault.keepConnections(list)
    return {}
  }),
])

interface Named {
  credentialRef: string
}

interface AtGeneration extends Named {
  generation: number
}

/** Answers a request a line until the input ends. Keys come and go by these two streams alone. */
export async function serveVault(stateFolder: string, input: Readable, output: Writable): Promise<void> {
  // Whoever asks hears why it doesn't open, such as for want of room.
  const vault = vaultOnDemand(() => openCredentialVault(stateFolder))
  try {
    for await (const line of createInterface({ input })) {
      const { id, command } = JSON.parse(line) as VaultRequest
      output.write(`${JSON.stringify({ id, ...(await answer(vault, command)) })}\n`)
    }
  } finally {
    vault.close()
  }
}

async function answer(vault: VaultOnDemand<CredentialVault>, command: VaultRequest['command']) {
  try {
    const act = ACTIONS.get(command.action)
    if (!act) return { error: { code: 'MODEL_CREDENTIAL_ACTION_UNKNOWN', message: 'unknown vault action' } }
    return { value: await act(vault.opened(), command as never) }
  } catch (error) {
    const { code, message } = inPlainWords(error) as { code?: string; message: string }
    return { error: { code: code ?? 'MODEL_CREDENTIAL_VAULT_FAILED', message } }
  }
}

function action<Command>(name: string, act: (vault: CredentialVault, command: Command) => unknown) {
  return [name, act] as const
}
