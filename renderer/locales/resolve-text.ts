import type { MessageContext, MessageResolver, PathValue } from 'vue-i18n'

/**
 * Finds what a key names and prepares texts, in place of the localisation plug-in. Ours hold named placeholders and
 * quoted characters ("{'@'}"), whose own compiler needs ten times as long at first use: the first picture shows dozens
 * of texts. "{count|task|tasks}" stands for one word where the number is 1, and else for the other.
 */
export const resolveText: MessageResolver = (catalog, key) => {
  let found = catalog as PathValue
  for (const step of key.split('.')) {
    if (typeof found !== 'object' || found === null || !Object.hasOwn(found, step)) return null
    found = (found as Record<string, PathValue>)[step]!
  }
  return typeof found === 'string' ? prepareText(found) : found
}

function prepareText(text: string): (context: MessageContext) => string {
  if (!text.includes('{')) return () => text
  // Plain pieces and placeholders take turns.
  const parts = text
    .split(/\{(\w+(?:\|[^|{}]*\|[^|{}]*)?)\}/)
    .map((part, index) => (index % 2 ? part.split('|') : part.replaceAll(/\{'(.)'\}/g, '$1')))
  return ({ named }) => parts.map((part) => (typeof part === 'string' ? part : fill(part, named))).join('')
}

function fill([name = '', one, other]: string[], named: MessageContext['named']): string {
  const value = named(name)
  if (one === undefined) return String(value ?? '')
  return (Number(value) === 1 ? one : other) ?? ''
}
