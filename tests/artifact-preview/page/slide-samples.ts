/*
 * Makes a presentation record whose slides are painted on a canvas when they are asked for. One
 * drawing function serves both ways of looking: still pages come out as PNG with both squares,
 * playback as raw pixels with the second square shown or hidden by the clicks so far. The titles
 * decide how many slides there are.
 */
import type {
  PresentationPageSource,
  PresentationRecord,
} from '../../../renderer/artifacts/model/presentation-record.ts'

const TITLES = [
  'Six packets for a small garden',
  'Seeds are chosen standing up',
  'Six to begin with',
  'The colour says when to sow',
  'Front and back',
  'On the rack',
  'From drawing to shop',
  'What it costs',
  'Shall we begin with the peas?',
]
const COLOURS = ['#0f7a5f', '#2b4d99', '#f4b63c', '#a7e3c8']

/** A presentation whose slides are drawn in the page. On each, a second square comes with a click. */
export function samplePresentation(path: string): PresentationRecord {
  // The drawing keeps to 1600 by 900 units and is scaled to the width: 800 gives a canvas of 800
  // by 450 at scale 0.5. The index must be one of TITLES.
  const draw = (index: number, opacity: number, width = 1600): OffscreenCanvasRenderingContext2D => {
    const context = new OffscreenCanvas(width, Math.floor((width * 9) / 16)).getContext('2d')!
    context.scale(width / 1600, width / 1600)
    context.fillStyle = '#fff'
    context.fillRect(0, 0, 1600, 900)
    context.fillStyle = '#1f2933'
    context.font = '600 72px sans-serif'
    context.fillText(TITLES[index]!, 100, 180)
    for (const [place, alpha] of [1, opacity].entries()) {
      context.globalAlpha = alpha
      // The colours go round: slide 3 has the fourth and then the first.
      context.fillStyle = COLOURS[(index + place) % COLOURS.length]!
      context.fillRect(100 + place * 420, 300, 380, 420)
    }
    return context
  }
  const office: PresentationPageSource = {
    mode: 'editor',
    claims: [],
    async readPage(index) {
      const picture = await draw(index, 1).canvas.convertToBlob({ type: 'image/png' })
      return new Uint8Array(await picture.arrayBuffer())
    },
    playback: {
      async open(width) {
        let page = 0
        let clicks = 0
        return {
          async select(index) {
            page = index
            // A newly chosen slide starts without its second square.
            clicks = 0
          },
          async sample(_, action) {
            // Without an action the slide is drawn as it stands.
            if (action) clicks += action === 'previous' ? -1 : 1
            const height = Math.floor((width * 9) / 16)
            const { data } = draw(page, clicks > 0 ? 1 : 0, width).getImageData(0, 0, width, height)
            // Four bytes per pixel, row by row: 800 by 450 makes 1,440,000.
            return { width, height, pixels: new Uint8Array(data.buffer) }
          },
          close() {},
        }
      },
    },
  }
  return {
    path,
    editable: false,
    slides: TITLES.map((title, index) => ({ index, page_id: `p${index + 1}`, title, image_path: '', image_url: '' })),
    office,
  }
}
