/*
 * Supplies the sample charts, table and picture for the slides of a template. The deck is opened
 * with the map from drawSamplePictures, then each slide whose layout has an entry in
 * SAMPLE_VISUALS is set to that entry. Slides of other layouts keep their texts.
 */
import { tag } from '@quillstead/office-package/write-xml'
import { Resvg } from '@resvg/resvg-wasm'
import { openInstalledResvg } from '../../platform/office-engine/installed-resvg.ts'
import type { Page } from '../../platform/office-engine/writing/page.ts'
import type { Look } from './looks.ts'

/**
 * Joins the two exports: the Visual entry asks for the picture by the key under which the map
 * holds it.
 */
const PICTURE = 'picture.png'

/** What stands in place of charts, tables and pictures, by the names of layouts. */
export const SAMPLE_VISUALS: Record<string, Page> = {
  Chart: {
    chart: {
      type: 'column',
      categories: ['Spring', 'Summer', 'Autumn', 'Winter'],
      series: [{ name: 'Sample', values: [42, 57, 51, 68] }],
    },
  },
  'Chart-share': {
    chart: {
      type: 'doughnut',
      unit: '%',
      categories: ['Most', 'Some', 'Few'],
      series: [{ name: 'Sample', values: [58, 27, 15] }],
    },
  },
  Table: {
    table: [
      ['What is done', 'Who', 'Until', 'Cost'],
      ['What comes first', 'Mara', 'March', '1,200'],
      ['What comes next', 'Jonas', 'May', '800'],
      ['What ends it', 'Lin', 'July', '2,400'],
    ],
  },
  Visual: { picture: PICTURE },
}

/** Hills below a sun, in the template's own colours. */
export async function drawSamplePictures({ colours }: Look): Promise<Map<string, Uint8Array>> {
  // The WebAssembly of Resvg must be loaded before its constructor can run.
  await openInstalledResvg()
  const shape = (name: string, colour: string, attributes: Record<string, string | number>): string =>
    tag(name, { fill: `#${colours[colour]}`, ...attributes })
  // Later shapes cover earlier ones, so the order runs from the ground to the front hill.
  const svg = tag(
    'svg',
    { xmlns: 'http://www.w3.org/2000/svg', viewBox: '0 0 420 540' },
    shape('rect', 'lt2', { width: 420, height: 540 }),
    shape('circle', 'accent3', { cx: 285, cy: 170, r: 52 }),
    shape('path', 'accent6', { d: 'M0 330 Q130 210 260 300 T420 290 V540 H0Z' }),
    shape('path', 'accent1', { d: 'M0 420 Q90 330 230 400 T420 370 V540 H0Z' }),
  )
  return new Map([[PICTURE, new Resvg(svg, { fitTo: { mode: 'width', value: 840 } }).render().asPng()]])
}
