/*
 * Checks the floating picture from its building blocks up to a real window. The first three tests
 * need no display: they compare tiny pictures, given as lists of colours, with the expected
 * rectangles, bytes or PNG round trip. The last one reads the screen back after each step on a
 * virtual display, and is skipped when there is none.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openVirtualDisplay } from '../../tests/window-host/virtual-display.ts'
import { connectDisplay } from './connection.ts'
import { openFloatingPicture } from './floating-picture.ts'
import { changedPart, visibleParts } from './picture-part.ts'
import { pictureOfScreen } from './pictures.ts'
import { encodePng, type Pixels } from './png.ts'
import { readPng } from './read-png.ts'

const CLEAR = [0, 0, 0, 0]
const RED = [200, 0, 0, 255]
const HALF_BLUE = [0, 0, 100, 127]

const picture = (width: number, pixels: number[][]): Pixels => ({
  width,
  height: pixels.length / width,
  channels: 4,
  samples: new Uint8Array(pixels.flat()),
})

test('equal rows of a picture are one part', () => {
  // The left and the right column each keep the same run for two rows; the last row's run goes
  // from 0 to 3 and so starts a rectangle of its own.
  const rows = picture(3, [RED, CLEAR, RED, RED, CLEAR, RED, RED, RED, RED])
  expect(visibleParts(rows)).toEqual([
    [0, 0, 1, 2],
    [2, 0, 1, 2],
    [0, 2, 3, 1],
  ])
})

test('only what has changed goes to the display', () => {
  const ways = { isBlueFirst: true, isMixed: true }
  const before = picture(3, [RED, RED, RED, RED, RED, RED, RED, RED, RED])
  const after = picture(3, [RED, RED, RED, RED, HALF_BLUE, CLEAR, RED, RED, RED])
  // Blue comes first and is multiplied by its alpha: 100 * 127 / 255 is 49.8, which the byte array
  // cuts to 49.
  const change = { x: 1, y: 1, width: 2, height: 1, pixels: new Uint8Array([49, 0, 0, 127, 0, 0, 0, 0]) }
  expect(changedPart(before, after, ways)).toEqual({ ...change, outline: null })
  expect(changedPart(after, after, ways)).toBeNull()
  expect(changedPart(before, picture(1, [RED]), ways)).toMatchObject({ x: 0, y: 0, width: 1, height: 1 })
})

test('a picture is read as it was written', async () => {
  const written = picture(2, [RED, CLEAR, HALF_BLUE, RED])
  expect(readPng(Buffer.from(await encodePng(written)))).toEqual(written)
})

test('a floating picture shows only its own pixels, and lets pointer and keyboard through', async ({ skip }) => {
  const name = await openVirtualDisplay(onTestFinished)
  if (!name) return skip('Xvfb is missing')
  const connection = await connectDisplay(name, (error) => expect.fail(error.message))
  onTestFinished(connection.close)
  const { ask, client, root } = connection
  const pixels = async () => {
    const { samples } = await pictureOfScreen(connection, { x: 10, y: 10, width: 2, height: 1 })
    return [[...samples.subarray(0, 3)], [...samples.subarray(3)]]
  }
  const focus = () => ask<{ focus: number }>((done) => client.GetInputFocus(done))
  const [before, focusBefore] = [await pixels(), await focus()]

  const floating = await openFloatingPicture(connection, { x: 10, y: 10, width: 2, height: 1 })
  // The window is mapped by now, but its outline stays empty until the first part is drawn.
  expect(await pixels()).toEqual(before)
  const ways = await floating.ways()
  const first = picture(2, [RED, CLEAR])
  await floating.draw(changedPart(null, first, ways)!)
  expect(await pixels()).toEqual([[200, 0, 0], before[1]])
  // Only the second pixel differs and is sent, so the first one has to survive from the part
  // before.
  await floating.draw(changedPart(first, picture(2, [RED, RED]), ways)!)
  expect(await pixels()).toEqual([
    [200, 0, 0],
    [200, 0, 0],
  ])
  expect(await focus()).toEqual(focusBefore)
  // Where the pointer's events would go.
  const below = await ask<{ child: number }>((done) => client.TranslateCoordinates(root, root, 10, 10, done))
  // The window covers this point, but its input shape is empty, so the display finds no child of
  // the root there.
  expect(below.child).toBe(0)

  floating.close()
  await connection.settle()
  expect(await pixels()).toEqual(before)
})
