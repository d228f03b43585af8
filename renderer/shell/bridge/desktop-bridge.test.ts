import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { installDesktopBridge } from './desktop-bridge.fixture.ts'
import {
  cloneBridgeArgument,
  invokeDesktopCommand,
  isDesktopClient,
  listenDesktopEvent,
  requireCommandResult,
  requireDesktopBridge,
} from './desktop-bridge.ts'

const failure = (error: object) => ({ schemaVersion: 'quillstead.desktop.ipc-failure.v1', ok: false, error })

test('reactive state goes to the shell as plain data', async () => {
  const { calls } = installDesktopBridge()
  const shared = { id: 1 }
  const moment = new Date(0)
  const bytes = new Uint8Array([1, 2])
  // The hole at index 1 must stay a hole, and the object on both sides of it must become one copy,
  // not two.
  const gaps = [shared, , shared] // eslint-disable-line no-sparse-arrays
  const state = reactive({ gaps, moment, bytes, big: 2n, seen: new Set([shared]), byName: new Map([['a', shared]]) })
  await invokeDesktopCommand('computer_use_overlay_show', state)

  const sent = calls[0]?.payload as typeof state
  // `structuredClone` throws on a proxy, so this fails if any reactive wrapper is left at any
  // depth.
  expect(structuredClone(sent)).toEqual(sent)
  expect(sent.gaps[0]).not.toBe(shared)
  expect(sent.gaps[0]).toBe(sent.gaps[2])
  expect(1 in sent.gaps).toBe(false)
  expect(sent.byName.get('a')).toBe(sent.gaps[0])
  expect([sent.moment, sent.bytes, sent.big]).toEqual([moment, bytes, 2n])
})

test('copies keep cycles, records without a parent, and keys that would change a parent', () => {
  const knot: Record<string, unknown> = Object.create(null)
  // Without a memory of the copies already begun, this record would be copied without end.
  knot.self = knot
  const copy = cloneBridgeArgument(knot)
  expect(copy).not.toBe(knot)
  expect(copy.self).toBe(copy)
  expect(Object.getPrototypeOf(copy)).toBeNull()

  // `JSON.parse` makes "__proto__" an ordinary key. If the copy assigned it, it would become the
  // parent, and `isAdmin` would be inherited as true.
  const hostile = cloneBridgeArgument(JSON.parse('{"__proto__": {"isAdmin": true}}'))
  expect(Object.keys(hostile)).toEqual(['__proto__'])
  expect(hostile.isAdmin).toBeUndefined()
})

test('a failed command rejects with what the shell tells about it', async () => {
  let answer: unknown = failure({
    message: ' disk full ',
    code: ' ',
    runtimeCategory: 'TRANSPORT',
    retryable: true,
    retryAfterMs: 500,
    details: { free: 0 },
  })
  // The closure reads `answer` at each call, so the assignment below changes what the shell says
  // next.
  installDesktopBridge(() => answer)
  await expect(invokeDesktopCommand('app_update_check')).rejects.toMatchObject({
    name: 'DesktopIpcCommandError',
    message: 'disk full',
    code: 'DESKTOP_COMMAND_FAILED',
    runtimeCode: null,
    runtimeCategory: 'TRANSPORT',
    retryable: true,
    retryAfterMs: 500,
    details: { free: 0 },
  })
  // Only a real `true` and a real number count: "yes" becomes false and "500" becomes null.
  answer = failure({ code: 'BUSY', retryable: 'yes', retryAfterMs: '500' })
  await expect(invokeDesktopCommand('app_update_check')).rejects.toMatchObject({
    message: 'Desktop command failed',
    code: 'BUSY',
    retryable: false,
    retryAfterMs: null,
  })
})

test('an expected defect is an answer, unless the caller wants a failure', async () => {
  const defect = { error: { code: 'INVALID_COMMAND_PAYLOAD', message: 'path is required' } }
  installDesktopBridge(() => defect)
  const answer = await invokeDesktopCommand('app_update_check')
  expect(answer).toEqual(defect)
  expect(() => requireCommandResult(answer)).toThrow('path is required')
  expect(requireCommandResult({ error: null })).toEqual({ error: null })
})

test('events arrive until the listener leaves', async () => {
  const { emit } = installDesktopBridge()
  const handler = vi.fn()
  const stop = await listenDesktopEvent('progress', handler)
  emit('progress', 1)
  stop()
  emit('progress', 2)
  expect(handler.mock.calls).toEqual([[{ event: 'progress', payload: 1 }]])
})

test('without a shell, and in a shell whose bridge is missing, every command says what is wrong', async () => {
  expect(isDesktopClient()).toBe(false)
  await expect(invokeDesktopCommand('app_update_check')).rejects.toThrow('当前环境不支持桌面端能力')
  await expect(listenDesktopEvent('progress', () => {})).rejects.toThrow('当前环境不支持桌面端能力')

  vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (X11; Linux x86_64) Chrome/156.0 Electron/1.2' })
  expect(isDesktopClient()).toBe(true)
  expect(() => requireDesktopBridge()).toThrow('桌面端预加载桥未注入，无法调用本地能力')
  // The host's name must start at a word boundary, which "Preelectron" doesn't offer.
  vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 Preelectron/1.2' })
  expect(isDesktopClient()).toBe(false)
})
