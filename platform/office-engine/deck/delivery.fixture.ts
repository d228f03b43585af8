/*
 * Makes a presentation of one slide, has the device's program draw its scenes, and joins both into
 * one block of bytes with a request that describes it. The offsets, lengths and digests in the
 * request are computed from the same bytes, so they agree with the contents.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DEVICE_PROGRAM } from '@quillstead/agent-device/src/device-program.fixture'
import type { DeliveryRequest } from '../kernel/delivery.ts'
import { digestOf } from '../kernel/digest.ts'
import { deck, type TestEffect, textBox, timing } from './deck.fixture.ts'
import { runDrawDeck } from './deck-drawer.ts'

/** A drawn presentation as it is handed over to be played. */
export interface TestDelivery {
  source: Uint8Array<ArrayBuffer>
  contents: Uint8Array<ArrayBuffer>
  request: DeliveryRequest
}

/** A blue square on one page, a red one that fades in with the first click, and a green one that appears after it. */
export async function drawTestDelivery(): Promise<TestDelivery> {
  // The id also sets the place: the squares 2, 3 and 4 begin at 200, 300 and 400 pixels and touch
  // without overlapping.
  const square = (id: number, fill: string) => textBox({ id, x: id * 100, y: 0, width: 100, height: 100 }, '', { fill })
  const fade: TestEffect = { shape: 3, kind: 'entr', preset: 10, start: 'clickEffect', duration: 1000 }
  const appear: TestEffect = { shape: 4, kind: 'entr', preset: 1, start: 'clickEffect' }
  const shapes = square(2, '0000FF') + square(3, 'FF0000') + square(4, '00FF00')
  // The copy has a plain `ArrayBuffer` behind it, as `TestDelivery` asks.
  const source = Uint8Array.from(deck([{ shapes, timing: timing([[fade], [appear]]) }]))
  const model = await drawScenes(source)
  // The model follows the deck directly: after a deck of 5000 bytes its offset is "5000". The page
  // "256" is the id that `deck` gives to the first slide.
  const request: DeliveryRequest = {
    width: 1280,
    delivery: {
      bundle: { documentId: 'd', pptxAssetId: 'p', modelAssetId: 'm', previews: [{ pageId: '256', assetId: 'x' }] },
      contents: [
        { assetId: 'p', byteOffset: '0', byteLength: String(source.length) },
        { assetId: 'm', byteOffset: String(source.length), byteLength: String(model.length) },
      ],
      expected: {
        documentId: 'd',
        revision: digestOf(source),
        semanticDigest: digestOf(model),
        renderer: { profile: 'quillstead-deck-drawing-1', implementationSha256: 'of another version' },
      },
    },
  }
  return { source, contents: Uint8Array.of(...source, ...model), request }
}

async function drawScenes(source: Uint8Array): Promise<Uint8Array> {
  const folder = await mkdtemp(path.join(tmpdir(), 'delivery-'))
  try {
    const file = path.join(folder, 'deck.pptx')
    await writeFile(file, source)
    // The `await` is needed: without it, `finally` would remove the folder before the scenes are
    // read.
    return await readFile((await runDrawDeck(DEVICE_PROGRAM, { file, folder, scenes: true })).scenes!)
  } finally {
    await rm(folder, { recursive: true })
  }
}
