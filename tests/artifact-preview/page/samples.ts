import type { SampleFile } from './sample-disk.ts'

export const SAMPLE_FILES: SampleFile[] = [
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
  { name: 'plan.dwg', mimeType: 'application/octet-stream', content: new Uint8Array(2_400_000) },
]
