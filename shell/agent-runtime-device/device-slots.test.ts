import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { createAgentRuntimeDeviceSlots } from './device-slots.ts'

const ROOT = mkdtempSync(path.join(tmpdir(), 'device-slots-'))
const COPY = path.join(ROOT, 'devices.json')
beforeEach(() => rmSync(COPY, { force: true }))
afterAll(() => rmSync(ROOT, { recursive: true }))

const RECORD = 'agent-runtime-device.slots.v1'
const LEGACY = 'agent-runtime-device.device-id.v1'
const uuid = (last: number) => `00000000-0000-4000-8000-${String(last).padStart(12, '0')}`
const A = { apiOrigin: 'https://cloud.example', accountId: uuid(901) }
const B = { apiOrigin: 'https://cloud.example', accountId: uuid(902) }

/** A second object over the same state sees what a restarted shell sees. */
function openSlots(stored: Record<string, unknown> = {}, createId?: () => string) {
  const state = new Map(Object.entries(stored))
  let minted = 0
  const options = {
    localState: {
      // Like the real one, it never hands out the object that it keeps.
      readAppLocalKv: async (key: string, fallback: unknown) => structuredClone(state.get(key) ?? fallback),
      writeAppLocalKv: async (key: string, value: unknown) => void state.set(key, structuredClone(value)),
    },
    deviceRoot: ROOT,
    createId: createId ?? (() => uuid(++minted)),
  }
  return { state, slots: createAgentRuntimeDeviceSlots(options), restart: () => createAgentRuntimeDeviceSlots(options) }
}

test('an installation keeps its device over restarts, and over accounts that come and go', async () => {
  const { state, slots, restart } = openSlots()
  const first = await slots.active()
  expect(first).toEqual({ deviceId: uuid(1), runtimeRoot: path.join(ROOT, 'devices', uuid(1), 'state') })
  expect(await restart().active()).toEqual(first)

  // Whoever comes first takes the device that nobody owns, but owns it only once the cloud agrees.
  expect(await slots.select(A)).toEqual(first)
  expect(state.get(RECORD)).toMatchObject({ devices: [{ owner: null }] })
  await slots.adopted({ ...A, deviceId: uuid(1) })

  const second = await slots.select(B)
  expect(second.deviceId).toBe(uuid(2))
  expect(await restart().active()).toEqual(second)
  expect(await restart().select({ ...A, accountId: A.accountId.toUpperCase() })).toEqual(first)
  await expect(slots.adopted({ ...B, deviceId: uuid(1) })).rejects.toThrow('Device slot belongs to another account')
})

test('devices are found again when the settings are lost, and those of deleted accounts are not', async () => {
  const { state, slots, restart } = openSlots()
  const ofA = await slots.select(A)
  await slots.adopted({ ...A, deviceId: ofA.deviceId })
  const ofB = await slots.select(B)
  await slots.adopted({ ...B, deviceId: ofB.deviceId })
  await slots.released({ ...B, deviceId: ofB.deviceId, reason: 'retired' })
  const record = state.get(RECORD) as { devices: { deviceId: string }[] }

  state.clear()
  expect(await restart().select(A)).toEqual(ofA)
  expect((await restart().select(B)).deviceId).toBe(uuid(3))

  // Data of an earlier release have no copy yet, and a damaged one counts for nothing.
  writeFileSync(COPY, '{"schemaVersion"')
  state.clear()
  state.set(RECORD, record)
  expect(await restart().active()).toEqual(ofB)
  state.clear()
  expect(await restart().select(A)).toEqual(ofA)

  // Without a copy an earlier release has added a device, or somebody has put old settings back.
  const device = { deviceId: uuid(9), layout: 'device', owner: null, state: 'available', rejected: [] }
  state.set(RECORD, { ...record, active: uuid(9), devices: [...record.devices, device] })
  expect((await restart().active()).deviceId).toBe(uuid(9))
  state.set(RECORD, { ...record, devices: record.devices.slice(0, 1), active: record.devices[0]?.deviceId })
  expect((await restart().active()).deviceId).toBe(uuid(9))
})

test('the device of earlier releases keeps its id and its folder', async () => {
  const { state, slots } = openSlots({ [LEGACY]: ` ${uuid(77).toUpperCase()} ` })
  expect(await slots.select(A)).toEqual({ deviceId: uuid(77).toUpperCase(), runtimeRoot: path.join(ROOT, 'state') })
  expect(state.get(LEGACY)).toBe(` ${uuid(77).toUpperCase()} `)
})

test('an account that the cloud has turned away gets another device, and others may still use the first', async () => {
  const { slots } = openSlots()
  const { deviceId } = await slots.select(A)
  await slots.released({ ...A, deviceId, reason: 'actor_changed' })
  expect((await slots.select(A)).deviceId).toBe(uuid(2))
  expect((await slots.select(B)).deviceId).toBe(deviceId)
})

test.each([
  ['its owner is another one in the cloud', { ...A, reason: 'actor_changed' }, uuid(2)],
  ['its owner has signed out for good', { reason: 'signed_out' }, uuid(2)],
  ['another account was turned away', { ...B, reason: 'actor_changed' }, uuid(1)],
])('when %s, the next start of its owner selects the right device', async (_, release, selected) => {
  const { slots, state } = openSlots()
  const { deviceId } = await slots.select(A)
  await slots.adopted({ ...A, deviceId })
  await slots.released({ deviceId, ...release })
  expect((await slots.select(A)).deviceId).toBe(selected)
  expect(state.get(RECORD)).toMatchObject({ devices: expect.arrayContaining([expect.objectContaining({ deviceId })]) })
  if (selected !== deviceId) {
    await expect(slots.adopted({ ...A, deviceId })).rejects.toThrow('Device slot belongs to another account')
  }
})

test('two windows that sign in at once get one device', async () => {
  const { slots, state } = openSlots()
  await slots.adopted({ ...A, deviceId: (await slots.active()).deviceId })
  const [one, other] = await Promise.all([slots.select(B), slots.select(B)])
  expect(one).toEqual(other)
  expect(state.get(RECORD)).toMatchObject({ devices: { length: 2 } })
})

test.each([
  ['no URL', { ...A, apiOrigin: 'cloud' }, 'Device slot account origin is invalid'],
  ['a path', { ...A, apiOrigin: 'https://cloud.example/' }, 'Device slot account is invalid'],
  ['no account', { ...A, accountId: 'me' }, 'Device slot account is invalid'],
])('an account with %s is refused, and nothing is stored', async (_, account, message) => {
  const { slots, state } = openSlots()
  await expect(slots.select(account)).rejects.toMatchObject({ code: 'DEVICE_SLOT_STATE_INVALID', message })
  expect(state.size).toBe(0)
})

const device = (change: object = {}) => ({
  deviceId: uuid(1),
  layout: 'device',
  owner: null,
  state: 'available',
  rejected: [],
  ...change,
})
const record = (change: object = {}) => ({
  schemaVersion: 'quillstead.desktop.agent-runtime-device-slots.v1',
  active: uuid(1),
  devices: [device()],
  ...change,
})

test.each([
  ['of another schema', record({ schemaVersion: 'v2' })],
  ['without devices', record({ devices: [] })],
  ['whose active device is missing', record({ active: uuid(2) })],
  ['with one device twice', record({ devices: [device(), device()] })],
  [
    'with two devices of one owner',
    record({ devices: [device({ owner: 'x' }), device({ owner: 'x', deviceId: uuid(2) })] }),
  ],
  ['with a damaged device', record({ devices: [device({ rejected: [1] })] })],
  ['that is no record', 'x'],
])('a record %s is neither used nor replaced', async (_, stored) => {
  const { slots, state } = openSlots({ [RECORD]: stored })
  await expect(slots.active()).rejects.toThrow('Device slot record is invalid')
  await expect(slots.select(A)).rejects.toMatchObject({ code: 'DEVICE_SLOT_STATE_INVALID' })
  expect(state.get(RECORD)).toEqual(stored)
})

test('fields of another release stay in the record', async () => {
  const stored = record({ later: 1, devices: [device({ label: 'Home' })] })
  const { slots, state } = openSlots({ [RECORD]: stored })
  await slots.select(A)
  expect(state.get(RECORD)).toEqual(stored)
})

test('a useless id or reason changes nothing', async () => {
  const { slots, state } = openSlots({}, () => 'device')
  await expect(slots.active()).rejects.toThrow(TypeError)
  await expect(slots.released({ deviceId: uuid(1), reason: 'logout' })).rejects.toThrow('reason is invalid')
  expect(state.size).toBe(0)
})
