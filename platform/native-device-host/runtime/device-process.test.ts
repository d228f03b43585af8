import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DEVICE_PROGRAM } from '@quillstead/agent-device/src/device-program.fixture'
import { readEndpoint, ROOT_IS_FULL } from '@quillstead/agent-device/wire/endpoint'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildOf, type DeviceProcess, type DeviceProcessOptions, reachDeviceProcess } from './device-process.ts'
let folder = ''
let reached: DeviceProcess[] = []

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'device-process-'))
  vi.stubEnv('QUILLSTEAD_AGENT_DEVICE_LINGER_MS', '60000')
  // Killed devices leave their socket behind.
  vi.stubEnv('TMPDIR', folder)
})

afterEach(async () => {
  await Promise.all(reached.map((device) => device.end()))
  reached = []
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

async function reach(more: Partial<DeviceProcessOptions> = {}): Promise<DeviceProcess> {
  const signal = new AbortController().signal
  const device = await reachDeviceProcess({
    binaryPath: DEVICE_PROGRAM,
    build: await buildOf(more.binaryPath ?? DEVICE_PROGRAM),
    runtimeRoot: folder,
    deviceId: 'device',
    signal,
    onStage() {},
    ...more,
  })
  reached.push(device)
  return device
}

test('a device that hangs is replaced', async () => {
  const hanging = await reach()
  process.kill(hanging.pid, 'SIGSTOP')
  const next = await reach({ connectMs: 500 })
  expect(next.runtimeInstanceId).not.toBe(hanging.runtimeInstanceId)
  await vi.waitFor(() => expect(() => process.kill(hanging.pid, 0)).toThrow())
})

test('a device whose sockets were cleaned away gives way to the next one', async () => {
  const earlier = await reach()
  await rm(path.dirname((await readEndpoint(folder))!.socketPath), { recursive: true })
  earlier.close()
  const next = await reach()
  expect(next.runtimeInstanceId).not.toBe(earlier.runtimeInstanceId)
})

test('a device of another build is replaced', async () => {
  const earlier = await reach()
  const nextBuild = path.join(folder, 'next-build.mjs')
  await writeFile(nextBuild, `import ${JSON.stringify(DEVICE_PROGRAM)}\n`)
  const next = await reach({ binaryPath: nextBuild })
  expect(next.runtimeInstanceId).not.toBe(earlier.runtimeInstanceId)
  await earlier.lost
})

test('an endpoint that lies reaches nobody, and is written anew', async () => {
  const device = await reach()
  const file = path.join(folder, 'endpoint.json')
  const endpoint = (await readEndpoint(folder))!
  await copyFile(file, `${file}.copy`)
  await writeFile(file, JSON.stringify({ ...endpoint, pid: 2 ** 30, token: 'guessed' }))
  const impatient = AbortSignal.timeout(1500)
  await expect(reach({ signal: impatient })).rejects.toThrow()
  await copyFile(`${file}.copy`, file)
  expect((await reach()).runtimeInstanceId).toBe(device.runtimeInstanceId)

  await device.end()
  await writeFile(file, JSON.stringify(endpoint))
  expect((await reach()).runtimeInstanceId).not.toBe(device.runtimeInstanceId)
})

test('a program that fails says so, and leaves its words in the log', async () => {
  const broken = path.join(folder, 'broken.mjs')
  await writeFile(broken, "throw new Error('no such module')")
  await expect(reach({ binaryPath: broken })).rejects.toMatchObject({
    code: 'DEVICE_HOST_UNAVAILABLE',
    retryable: true,
  })
  expect(await readFile(path.join(folder, 'state/logs/background-host.log'), 'utf8')).toContain('no such module')
  await writeFile(broken, `process.exitCode = ${ROOT_IS_FULL}`)
  await expect(reach({ binaryPath: broken })).rejects.toThrow('The disk is full')
  await expect(reach({ binaryPath: '/nowhere' })).rejects.toMatchObject({ code: 'DEVICE_PROGRAM_MISSING' })
})
