/*
 * Registers the routes by which a login enrols devices, has commands signed, gets relay
 * credentials and acknowledges conversations. Enrolment writes the owner of a device into the
 * store; the other routes look it up through requireOwner, so they refuse until the device has
 * been enrolled. One grantKey signs both grants and service proofs, and its public key goes out
 * with the enrolment.
 */
import { Type } from '@fastify/type-provider-typebox'
import type { GrantKey } from '@quillstead/agent-device/wire/grant-key'
import { RELAY_PATH } from '@quillstead/agent-device/wire/relay-messages'
import { serviceStatement } from '@quillstead/agent-device/wire/service-proof'
import type { CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import type { RelayCredentials } from '../relay-credentials.ts'
import { accepted, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'

export interface DeviceControlDependencies {
  store: Store
  grantKey: GrantKey
  relayCredentials: RelayCredentials
}

/**
 * Lets the agent devices of an account work. Commands are built by the application; only their digests come here, so
 * that no message ever does.
 */
export function serveDeviceControl(app: CloudApp, dependencies: DeviceControlDependencies): void {
  const { store, grantKey, relayCredentials } = dependencies

  // Gives undefined for a device that was never enrolled. That equals no account id, so
  // requireOwner refuses it just as it refuses a device of someone else.
  function ownerOf(deviceId: string): string | undefined {
    return store.get<{ account_id: string }>('SELECT account_id FROM devices WHERE id = ?', deviceId)?.account_id
  }

  function requireOwner(deviceId: string, accountId: string): void {
    if (ownerOf(deviceId) !== accountId) throw new Refusal('device_unknown')
  }

  // "::" stands for one colon.
  app.post('/api/v1/device-control/devices::enrol', { schema: { body: Enrolment } }, async (request) => {
    const { accountId } = loginOf(request)
    const { device_id, catalog_head, challenge } = request.body
    // The WHERE belongs to the update: if the device is already another account's, nothing changes
    // and no error is raised. With a row (d, A, x), B enrolling d with y leaves (d, A, x), while A
    // doing so makes it (d, A, y).
    store.run(
      `INSERT INTO devices VALUES (?, ?, ?)
        ON CONFLICT DO UPDATE SET catalog_head = excluded.catalog_head WHERE account_id = excluded.account_id`,
      device_id,
      accountId,
      catalog_head,
    )
    // The skipped update above is silent, so only reading the owner back shows whether this
    // account holds the device.
    if (ownerOf(device_id) !== accountId) throw new Refusal('actor_changed')
    const { id, publicKey } = grantKey
    const statement = serviceStatement({ accountId, deviceId: device_id, challenge: challenge ?? '' })
    return accepted({
      // An account of this service is a tenant of one.
      actor: { tenant_id: accountId, principal_id: accountId, principal_kind: 'USER' },
      keyring: { keyring_id: id, keys: { [id]: publicKey } },
      service_proof: grantKey.sign(statement).toString('base64'),
    })
  })

  // For applications of earlier versions. Later ones sign for themselves, so that work goes on without this service.
  app.post('/api/v1/device-control/grants::sign', { schema: { body: GrantRequest } }, async (request) => {
    const { accountId } = loginOf(request)
    const { device_id: deviceId, method, command_id: commandId, command_sha256: commandSha256 } = request.body
    requireOwner(deviceId, accountId)
    // The account id fills both tenant and principal, just as in the actor of the enrolment, so an
    // application can rebuild the signed statement from that actor.
    const grant = grantKey.grant({
      tenantId: accountId,
      principalId: accountId,
      deviceId,
      method,
      commandId,
      commandSha256,
    })
    return accepted({ grant_base64: grant.toString('base64'), key_id: grantKey.id })
  })

  app.post('/api/v1/device-control/relay-credentials', { schema: { body: Device } }, async (request) => {
    const login = loginOf(request)
    const { device_id } = request.body
    requireOwner(device_id, login.accountId)
    return accepted({ credential: relayCredentials.issue(login, device_id), path: RELAY_PATH })
  })

  app.post(
    '/api/v1/device-control/conversations::acknowledge',
    { schema: { body: Acknowledgement } },
    async (request) => {
      const { accountId } = loginOf(request)
      const { device_id, request: creation } = request.body
      requireOwner(device_id, accountId)
      // A repeated acknowledgement meets the existing row, leaves it as it is and still succeeds.
      store.run('INSERT INTO conversations VALUES (?, ?) ON CONFLICT DO NOTHING', creation.conversation_id, device_id)
      return accepted(null)
    },
  )
}

/**
 * Lowercase only: a UUID in capitals is refused by the schema before a handler runs, so one device
 * can't be stored under two spellings.
 */
const Id = Type.String({ pattern: '^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$' })
const Device = Type.Object({ device_id: Id })
const Enrolment = Type.Object({
  device_id: Id,
  catalog_head: Type.String({ maxLength: 100 }),
  challenge: Type.Optional(Type.String({ maxLength: 100 })),
})
/**
 * The digest is 64 hex digits, the 32 bytes of a SHA-256.
 */
const GrantRequest = Type.Object({
  device_id: Id,
  method: Type.String({ pattern: '^[a-zA-Z]{1,100}$' }),
  command_id: Id,
  command_sha256: Type.String({ pattern: '^[0-9a-f]{64}$' }),
})
const Acknowledgement = Type.Object({ device_id: Id, request: Type.Object({ conversation_id: Id }) })
