/*
 * Draws five slides as SVG and serves their images by content id. The two exported functions share
 * the `drawings` map: `sampleSlides` fills it and returns only references, and `readSampleSlide`
 * looks a reference up when the image is asked for. The slides must therefore be made before they
 * are read.
 */
import type { ContentRef } from '@quillstead/types/product-record'

interface SampleSlide {
  id: string
  title: string
  image: ContentRef
}

type Say = (english: string, chinese: string) => string

/**
 * The content ids don't depend on the language, so making the slides again replaces the drawings
 * instead of adding more.
 */
const drawings = new Map<string, string>()

/** Slides of a presentation, drawn as the device would. */
export function sampleSlides(say: Say): SampleSlide[] {
  const bars = [52, 31, 61, 44, 48, 63, 74, 39]
  const slides: [title: string, drawing: string][] = [
    [say('One year on', '一年回顾'), '<path fill="#14503a" d="M760 0h200v540H760z"/>'],
    [say('The numbers first', '先说数字'), figures(['€ 412 k', '61 %', '4.7'])],
    [
      say('Weekends carry the summer', '夏天靠周末'),
      bars
        .map((height, index) => {
          // Bars stand in pairs: x is 70, 118, then 196. With a width of 44 that leaves 4 inside a
          // pair and 34 between pairs.
          const x = 70 + index * 48 + Math.floor(index / 2) * 30
          // Each bar is drawn upwards from the base at 480, four units for each point: 74 becomes
          // 296 high and ends at 184.
          return `<path fill="${index % 2 ? '#c8743a' : '#1f6b4a'}" d="M${x} 480v${-height * 4}h44v${height * 4}z"/>`
        })
        .join(''),
    ],
    [say('What held us back', '什么拖慢了我们'), lines(60, 5)],
    [say('Two ways to grow', '两种发展方式'), lines(60, 3) + lines(496, 3)],
  ]
  return slides.map(([title, drawing], index) => {
    // The index fills the last digit of the id, which keeps its length only for up to ten slides.
    const content_id = `5aa1d3c4-0000-4000-8000-00000000000${index}`
    const [ground, ink, y] = index === 0 ? ['#1f6b4a', '#fbfaf6', 340] : ['#fbfaf6', '#1e2a24', 76]
    drawings.set(
      content_id,
      `<svg xmlns="http://www.w3.org/2000/svg" width="960" height="540"><rect width="960" height="540" fill="${ground}"/>` +
        `${drawing}<text x="60" y="${y}" font-size="${index === 0 ? 52 : 34}" font-weight="700" font-family="Georgia, serif" fill="${ink}">${title}</text></svg>`,
    )
    // The digit of the index repeated 64 times has the length of a SHA-256 in hex and differs for
    // each slide.
    const image = { content_id, media_type: 'image/svg+xml', byte_length: '1', sha256: String(index).repeat(64) }
    // Ids run from 256 to 260. The findings in the sample steps name 258 and 260, so they depend
    // on this number and on the order of the slides.
    return { id: String(256 + index), title, image }
  })
}

export function readSampleSlide(payload: unknown): Uint8Array {
  const { reference } = payload as { reference: ContentRef }
  // An unknown id gives no drawing, and encoding undefined results in an empty array, not an
  // error.
  return new TextEncoder().encode(drawings.get(reference.content_id))
}

/**
 * Places the texts 290 apart, at 60, 350 and 640.
 */
function figures(texts: readonly string[]): string {
  return texts
    .map((text, index) => {
      return `<text x="${60 + index * 290}" y="290" font-size="72" font-weight="700" font-family="Georgia, serif" fill="#1f6b4a">${text}</text>`
    })
    .join('')
}

/**
 * Imitates text with bars that get 34 shorter from line to line: 360, 326, 292. The longest one
 * from x = 60 ends at 420, which leaves room for a second column at 496.
 */
function lines(x: number, count: number): string {
  return Array.from({ length: count }, (_, index) => {
    return `<path fill="#5b665f" d="M${x} ${180 + index * 48}h${360 - index * 34}v10H${x}z"/>`
  }).join('')
}
