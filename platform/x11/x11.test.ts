import { inflateSync } from 'node:zlib'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openVirtualDisplay } from '../../tests/window-host/virtual-display.ts'
import { connectDisplay } from './connection.ts'
import { readDisplays } from './displays.ts'
import { openInput, splitByKeys } from './input.ts'
import { keysymOf, keysymsOfHotkey } from './keys.ts'
import { shrink, type Picture } from './pictures.ts'
import { encodePng } from './png.ts'

const fail = (error: Error) => expect.fail(error.message)

const TWO_BY_TWO: Picture = {
  width: 2,
  height: 2,
  samples: new Uint8Array([0, 0, 0, 100, 0, 0, 0, 200, 0, 100, 200, 40]),
  channels: 3,
}

test('a picture becomes a PNG file, and shrinks to the mean of its pixels', async () => {
  const png = Buffer.from(await encodePng(TWO_BY_TWO))
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([2, 2])
  const data = png.indexOf('IDAT')
  const rows = inflateSync(png.subarray(data + 4, data + 4 + png.readUInt32BE(data - 4)))
  expect([...rows]).toEqual([0, 0, 0, 0, 100, 0, 0, 0, 0, 200, 0, 100, 200, 40])
  expect(shrink(TWO_BY_TWO, 1)).toEqual({ width: 1, height: 1, samples: new Uint8Array([50, 100, 10]), channels: 3 })
  expect(shrink(TWO_BY_TWO, 2)).toBe(TWO_BY_TWO)
})

test.each([
  ['Ctrl+Shift+S', [0xffe3, 0xffe1, 0x73]],
  ['ctrl++', [0xffe3, 0x2b]],
  ['Page Down', [0xff56]],
  ['F12', [0xffc9]],
  ['constructor', null],
  ['ctrl+hyper', null],
  ['', null],
])('the hotkey %j', (hotkey, keysyms) => expect(keysymsOfHotkey(hotkey)).toEqual(keysyms))

test('a text with more new characters than free keys is typed in parts', () => {
  const text = 'a你好a世界你'
  const parts = splitByKeys(Array.from(text, keysymOf), new Set([keysymOf('a')]), 2)
  expect(parts.map((part) => part.length)).toEqual([4, 2, 1])
})

test('a display tells its monitors, scaled as its desktop wants it, and its end fails what waits', async ({ skip }) => {
  const name = await openVirtualDisplay(onTestFinished)
  if (!name) return skip('Xvfb is missing')
  const connection = await connectDisplay(name, fail)
  onTestFinished(connection.close)
  expect(await readDisplays(connection)).toMatchObject([
    { bounds: { x: 0, y: 0, width: 1280, height: 900 }, scaleFactor: 1, rotation: 0, isPrimary: true },
  ])
  const [settings, text] = [await connection.atom('RESOURCE_MANAGER'), await connection.atom('STRING')]
  connection.client.ChangeProperty(0, connection.root, settings, text, 8, 'Xcursor.size:\t24\nXft.dpi:\t192\n')
  expect(await readDisplays(connection)).toMatchObject([
    { bounds: { width: 640, height: 450 }, pixels: { width: 1280, height: 900 }, scaleFactor: 2 },
  ])
  const ended = vi.fn<() => void>()
  connection.onEnd(ended)
  connection.close()
  await expect(readDisplays(connection)).rejects.toThrow('closed')
  expect(ended).not.toHaveBeenCalled()
  await expect(connectDisplay(':32123', fail)).rejects.toThrow()
})

test('whoever is stopped while dragging lets go of the button', async ({ skip }) => {
  const name = await openVirtualDisplay(onTestFinished)
  if (!name) return skip('Xvfb is missing')
  const connection = await connectDisplay(name, fail)
  onTestFinished(connection.close)
  const { ask, client, root } = connection
  const buttons = async () => {
    const { keyMask } = await ask<{ keyMask: number }>((done) => client.QueryPointer(root, done))
    return keyMask & 0x1f00
  }
  const input = await openInput(connection)
  const stopped = expect(input.drag({ x: 10, y: 10 }, { x: 200, y: 200 })).rejects.toThrow('stopped')
  await vi.waitFor(async () => expect(await buttons()).toBe(0x100), { interval: 1 })
  await input.release()
  expect(await buttons()).toBe(0)
  await stopped
})
