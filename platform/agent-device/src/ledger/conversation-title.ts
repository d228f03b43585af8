const MAX_TITLE = 60
/** Messages may be megabytes long. */
const MAX_LOOK = 2000

/** The first words of a message, as the name of a conversation that has none yet. */
export function titleFrom(text: string, maxLength = MAX_TITLE): string {
  const line = text
    .slice(0, MAX_LOOK)
    .split(/[\r\n]+/)
    .map((part) => part.replace(/[\p{Cc}\s]+/gu, ' ').trim())
    .find((part) => part !== '')
  if (line === undefined) return ''
  const characters = Array.from(new Intl.Segmenter().segment(line), ({ segment }) => segment)
  if (characters.length <= maxLength) return line
  const start = characters.slice(0, maxLength - 1).join('')
  // Without a space near the end there is no word to spare, or the language has none.
  const lastSpace = start.lastIndexOf(' ')
  return `${(lastSpace > start.length / 2 ? start.slice(0, lastSpace) : start).trimEnd()}…`
}
