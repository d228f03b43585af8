import { expect, onTestFinished, test } from 'vitest'
import { openVirtualDisplay } from '../../tests/window-host/virtual-display.ts'
import { connectDisplay } from './connection.ts'
import { openFloatingPicture, visibleParts } from './floating-picture.ts'
import { pictureOfScreen } from './pictures.ts'

const CLEAR = [0, 0, 0, 0]
const RED = [200, 0, 0, 255]

test('equal rows of a picture are one part', () => {
  const rows = [RED, CLEAR, RED, RED, CLEAR, RED, RED, RED, RED]
  expect(visibleParts({ width: 3, height: 3, samples: new Uint8Array(rows.flat()) })).toEqual([
    [0, 0, 1, 2],
    [2, 0, 1, 2],
    [0, 2, 3, 1],
  ])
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
  expect(await pixels()).toEqual(before)
  await floating.draw({ width: 2, height: 1, channels: 4, samples: new Uint8Array([...RED, ...CLEAR]) })
  expect(await pixels()).toEqual([[200, 0, 0], before[1]])
  expect(await focus()).toEqual(focusBefore)
  // Where the pointer's events would go.
  const below = await ask<{ child: number }>((done) => client.TranslateCoordinates(root, root, 10, 10, done))
  expect(below.child).toBe(0)

  floating.close()
  await connection.settle()
  expect(await pixels()).toEqual(before)
})
