/** One after the other. Chinese has no space between sentences. */
export function joinSentences(...sentences: readonly string[]): string {
  return sentences.join(' ').replaceAll(/(?<=[。！？]) /g, '')
}
