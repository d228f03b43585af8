/*
 * Builds the contents of a small set of sample files and lists them, with name and media type, in
 * one array. Text goes in as strings; the drawing, the sound, the PDF and the plan go in as bytes.
 * Everything is made once, when the module loads, so whoever imports the array shares the same
 * byte arrays. Some entries depend on each other by name or by content.
 */
import type { SampleFile } from './sample-disk.ts'
import { SITE } from './site-samples.ts'

/**
 * The picture is named as in SAMPLE_FILES, so a new name there needs one here too.
 */
const LETTER = `# New slate for the roof at Harbour Street 12

To the building office, for the attention of Ms Ahlgren

You asked in February how the house will look when the roof is done. **It will look as it does now:** natural grey slate, laid in the same pattern, on the same two slopes.

![Costs by room](costs.svg)

## What changes

- The slate on both sides, 148 m². Whole pieces from the old roof go back on the side that faces the street.
- Underlay and battens, which nobody sees from outside.
- The flashing at the chimney, in dark grey.

## When

| Step | From | Until |
| --- | --- | --- |
| Scaffolding, on my own ground | 13 April | 14 April |
| New slate and flashing | 22 April | 30 April |

Mara Lindqvist
`

const CHART = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="160" viewBox="0 0 480 160">
<rect width="480" height="160" fill="#f4f6f4"/><g fill="#13594d"><rect x="40" y="60" width="60" height="80"/>
<rect x="140" y="30" width="60" height="110"/><rect x="240" y="90" width="60" height="50"/></g></svg>`

/** It tries to get out, and draws where it is. */
const PAGE = `<!doctype html><title>Seeds</title><h1>Seeds for a small garden</h1><p><a href="#sow">When to sow</a></p>
<p id="result">No script has run</p><h2 id="sow">March</h2><script>
  const reach = (what) => { try { return String(what()) } catch (error) { return error.name } }
  document.querySelector('#result').textContent =
    [reach(() => localStorage.length), reach(() => top.document.title), reach(() => parent.parent.disk)].join(', ')
</script>`

/** A second of a low tone. */
function makeSound(): Uint8Array<ArrayBuffer> {
  // One byte per sample and 8000 samples per second: one second is 8000 bytes, after a header of
  // 44.
  const rate = 8000
  const bytes = new Uint8Array(44 + rate)
  const view = new DataView(bytes.buffer)
  // The subarray is a view on the same buffer, so the text lands in the file itself. The void
  // drops the counts that encodeInto returns.
  const write = (at: number, text: string) => void new TextEncoder().encodeInto(text, bytes.subarray(at))
  write(0, 'RIFF')
  // This size leaves out the first eight bytes: 44 + 8000 - 8 = 8036. The numbers in a WAV header
  // are little-endian, hence true throughout.
  view.setUint32(4, 36 + rate, true)
  write(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, rate, true)
  // Bytes per second: the rate times one channel times one byte, so it equals the rate.
  view.setUint32(28, rate, true)
  view.setUint16(32, 1, true)
  view.setUint16(34, 8, true)
  write(36, 'data')
  view.setUint32(40, rate, true)
  // Samples of eight bits are unsigned with silence at 128, so the wave swings between 68 and 188.
  // A full turn takes 2π × 8, about 50 samples, which gives some 159 Hz.
  for (let at = 0; at < rate; at++) bytes[44 + at] = 128 + 60 * Math.sin(at / 8)
  return bytes
}

const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>endobj
4 0 obj<</Length 44>>stream
BT /F 18 Tf 40 120 Td (Quote for the roof) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>`

const LOG = Array.from({ length: 200 }, (_, line) => `2026-03-12 14:41:${line % 60} GET /orders/${line} 200\n`).join('')

/**
 * The log states a size of its own, far above the length of its text. The notes end their lines
 * with CRLF, and two names carry the same SITE.
 */
export const SAMPLE_FILES: SampleFile[] = [
  { name: 'server.log', mimeType: 'text/plain', content: LOG, size: 60_000_000 },
  { name: 'notes.txt', mimeType: 'text/plain', content: 'Call Nordlund about the slate.\r\nAsk for the colour.\r\n' },
  {
    name: 'budget.ts',
    mimeType: 'text/plain',
    content: `/** What the roof may cost. */
export const BUDGET = 40_000

export function isEnough(quotes: readonly number[]): boolean {
  return quotes.reduce((sum, quote) => sum + quote, 0) <= BUDGET // with the scaffolding
}
`,
  },
  { name: 'letter.md', mimeType: 'text/markdown', content: LETTER },
  {
    name: 'seeds.md',
    mimeType: 'text/markdown',
    content:
      '# Seeds for a small garden\n\n<div>Sow in [March][1].</div>\n\nPeas come first.\n\n[1]: https://quillstead.example\n',
  },
  { name: 'costs.svg', mimeType: 'image/svg+xml', content: new TextEncoder().encode(CHART) },
  { name: 'seeds.html', mimeType: 'text/html', content: PAGE, hasNoFile: true },
  { name: 'Summer in the yard.html', mimeType: 'text/html', content: SITE },
  { name: 'Last summer.html', mimeType: 'text/html', content: SITE },
  { name: 'Next summer.html', mimeType: 'text/html', content: '<!doctype html><title>Not found</title>' },
  { name: 'tone.wav', mimeType: 'audio/wav', content: makeSound() },
  { name: 'quote.pdf', mimeType: 'application/pdf', content: new TextEncoder().encode(PDF) },
  { name: 'plan.dwg', mimeType: 'application/octet-stream', content: new Uint8Array(2_400_000) },
]
