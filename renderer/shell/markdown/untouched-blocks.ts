import { splitBlocks } from './markdown-blocks.ts'

/**
 * The edited text, with the letters of the original in every block that nobody has touched. An editor writes all of a
 * document its own way; `baseline` is how it wrote the original.
 */
export function keepUntouchedBlocks(edited: string, baseline: string, original: string): string {
  if (edited === baseline) return original
  const originals = blocksOf(original)
  const baselines = blocksOf(baseline)
  if (originals.length !== baselines.length) return edited

  const positions = new Map<string, number[]>()
  for (const [position, block] of baselines.entries()) {
    positions.set(block.trim(), [...(positions.get(block.trim()) ?? []), position])
  }
  const blocks = blocksOf(edited)
  const sources = blocks.map((block) => positions.get(block.trim())?.shift())
  const kept = blocks.map((block, index) => {
    const source = sources[index]
    const text = source === undefined ? block : originals[source]!
    const isLast = index === blocks.length - 1
    // Beside its old neighbour a block may do without the blank line that it needs beside any other.
    const follows = source !== undefined && sources[index + 1] === source + 1
    return follows || isLast || /\n\s*\n$/.test(text) ? text : `${text.trimEnd()}\n\n`
  })
  const text = kept.join('')
  return blocksOf(text).length === blocks.length ? text : edited
}

function blocksOf(text: string): string[] {
  return splitBlocks(text).blocks.map((block) => block.text)
}
