/*
 * Measures how long a slide takes to give its next picture while six large layers fade in over
 * each other. The runtime and the slide are made once, outside the measured part, so that only
 * sampling counts. Each run moves the clock on, and the slide is disposed of at the end.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { createPlaybackRuntime } from './index.ts'
import { digestOf } from './kernel/digest.ts'
import { viewportFor } from './kernel/viewport.ts'
import type { ScenePage } from './scene-format.ts'

/**
 * About 16.7 ms. The limit below is four of these, some 67 ms.
 */
const FRAME_MS = 1000 / 60
const COLOURS = ['navy', 'teal', 'gold', 'salmon', 'plum', 'olive']

/** How soon the next picture of a playing slide is there. */
export default async function (measure: Measure) {
  const compiled = (file: string) => new WebAssembly.Module(readFileSync(path.join(ROOT, file)))
  const { playback, raster, shaping } = await createPlaybackRuntime({
    kernel: compiled('node_modules/@resvg/resvg-wasm/index_bg.wasm'),
    raster: compiled('platform/office-engine/raster/raster.wasm'),
    text: compiled('platform/office-engine/text/text.wasm'),
  })
  const source = new Uint8Array()
  // The digest is taken of the same empty bytes that prepareSource gets as its source. At 1600
  // wide the slide becomes 900 high.
  const page = {
    page: { slide: 's', expectedSourceSha256: digestOf(source), viewport: viewportFor(SLIDE, 1600) },
    scene: SLIDE,
  }
  const binding = { session: 's', revision: 1, generation: 1 }
  const slide = playback.prepareSource({ binding, page }, { source, fonts: source, decoder: raster, shaping })
  let time = 0
  await measure({
    name: 'The next picture of a playing slide with six layers',
    // Each run asks for a time 50 ms later, so the layers' opacity differs from the last picture:
    // 0.01 after the first run, 0.02 after the second, and 1 from the hundredth on, when the 5000
    // ms are over.
    run: () => void slide.sample({ ticks: (time += 50), timescale: 1000 }, raster),
    limit: { longest: 4 * FRAME_MS },
  })
  slide.dispose()
}

/** All of its layers fade in at once, and each covers most of it. */
const SLIDE: ScenePage = {
  id: 's',
  width: 1280,
  height: 720,
  layers: COLOURS.map(
    (colour, index) =>
      '<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720">' +
      `<rect x="${index * 40}" y="${index * 20}" width="1000" height="600" rx="40" fill="${colour}"/></svg>`,
  ),
  hidden: COLOURS.map((_, layer) => layer),
  steps: [
    { isAutomatic: true, effects: COLOURS.map((_, layer) => ({ layer, isShown: true, start: 0, duration: 5000 })) },
  ],
}
