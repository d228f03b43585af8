/*
 * Drives the device-control routes of a running test service: enrolment, grant signing and
 * acknowledgement. The first test takes the keyring out of the enrolment answer and checks a
 * signed grant against it with node's own crypto, so enrolment has to come before signing.
 * Starting a second service on the same folder shows what outlasts a restart.
 */
import { createHash, createPublicKey, verify } from 'node:crypto'
import { grantStatement, SIGNATURE_BYTES } from '@quillstead/agent-device/wire/execution-grant'
import { expect, test } from 'vitest'
import { signInByCode, startTestService, temporaryFolder, type TestService } from '../service.fixture.ts'

/**
 * Serves as device, command and conversation id alike, since the routes ask of each only that it
 * is a UUID in lowercase.
 */
const device_id = '4f7c7b0e-3c46-4f6e-9d0c-0f1d6a1f8a11'
const commandSha256 = createHash('sha256').update('command').digest('hex')
const command = { device_id, method: 'submitMessage', command_id: device_id, command_sha256: commandSha256 }

function call({ ask }: TestService, name: string, token: string, body: object) {
  return ask(`POST /v1/device-control/${name}`, { token, body })
}

interface Enrolled {
  actor: { tenant_id: string; principal_id: string }
  keyring: { keyring_id: string; keys: Record<string, string> }
}

test('grants are signed for the owner of a device, by a key that lasts', async () => {
  const folder = temporaryFolder()
  const service = await startTestService(folder)
  const token = await signInByCode(service)
  // The token can be replaced, so that a stranger can try to enrol the very same device.
  const enrol = (by = token) => call(service, 'devices:enrol', by, { device_id, catalog_head: 'head' })
  const enrolled = (await enrol()).json.data as unknown as Enrolled
  expect((await enrol()).json.data).toEqual(enrolled)

  const { json } = await call(service, 'grants:sign', token, command)
  const { grant_base64, key_id } = json.data as unknown as { grant_base64: string; key_id: string }
  const grant = Buffer.from(grant_base64, 'base64')
  const { tenant_id: tenantId, principal_id: principalId } = enrolled.actor
  const deviceId = device_id
  // Rebuilt here from the actor of the enrolment; if a single field differed from what the service
  // signed, the check below would fail.
  const statement = grantStatement({
    tenantId,
    principalId,
    deviceId,
    method: command.method,
    commandId: command.command_id,
    commandSha256,
  })
  const key = createPublicKey({ key: enrolled.keyring.keys[key_id]!, encoding: 'base64', format: 'der', type: 'spki' })
  // A grant is the signature followed directly by the id of its key.
  expect(grant.subarray(SIGNATURE_BYTES).toString()).toBe(key_id)
  expect(verify(null, Buffer.from(statement), key, grant.subarray(0, SIGNATURE_BYTES))).toBe(true)

  const stranger = await signInByCode(service, 'eve@example.com')
  // The device keeps its first owner, and to the stranger it then looks unknown: 404, not 403.
  expect(await enrol(stranger)).toMatchObject({ status: 409, json: { code: 'actor_changed' } })
  expect((await call(service, 'grants:sign', stranger, command)).status).toBe(404)
  expect((await call(service, 'grants:sign', '', command)).status).toBe(401)

  const again = await startTestService(folder)
  // Only the catalog head differs, and that is no part of the answer.
  const later = await call(again, 'devices:enrol', token, { device_id, catalog_head: 'next' })
  expect(later.json.data).toEqual(enrolled)
})

test('a conversation is acknowledged as often as one likes', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  const acknowledgement = { device_id, request: { conversation_id: device_id }, receipt: {} }
  const acknowledge = () => call(service, 'conversations:acknowledge', token, acknowledgement)
  expect((await acknowledge()).status).toBe(404)
  await call(service, 'devices:enrol', token, { device_id, catalog_head: 'head' })
  expect([(await acknowledge()).status, (await acknowledge()).status]).toEqual([200, 200])
})
