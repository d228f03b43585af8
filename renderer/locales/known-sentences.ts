/** Sentences by group and key, as the English catalog holds them: what stands in braces was filled in. */
export type Sentences = Readonly<Record<string, Readonly<Record<string, string>>>>

export interface KnownSentence {
  /** Leads to the text of the sentence: its group and its key. */
  path: readonly [group: string, key: string]
  values: Readonly<Record<string, string>>
}

/**
 * Finds which sentence a message is. What stands for `{reason}` is such a sentence too: any other message with a colon
 * would pass for "{name}: {reason}".
 */
export function createSentenceFinder(sentences: Sentences): (message: string) => KnownSentence | undefined {
  const known = Object.entries(sentences)
    .flatMap(([group, texts]) => Object.entries(texts).map(([key, text]) => ({ path: [group, key] as const, text })))
    .map(({ path, text }) => ({ path, pattern: patternOf(text), fixed: text.replaceAll(PLACEHOLDER, '').length }))
    // Some sentences end like others, which say less.
    .toSorted((one, other) => other.fixed - one.fixed)

  return function find(message) {
    for (const { path, pattern } of known) {
      const found = pattern.exec(message)
      if (!found) continue
      const values = { ...found.groups }
      if (values.reason === undefined || find(values.reason)) return { path, values }
    }
    return undefined
  }
}

const PLACEHOLDER = /\{\w+\}/g

function patternOf(text: string): RegExp {
  const pattern = text
    .replaceAll(/\{'(.)'\}/g, '$1')
    .replaceAll(/[.*+?^$()|[\]\\]/g, String.raw`\$&`)
    .replaceAll(/\{(\w+)\}/g, '(?<$1>[^]*)')
  return new RegExp(`^${pattern}$`)
}
