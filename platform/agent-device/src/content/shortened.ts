export interface ToldText {
  text: string
  /** How the model gets at the whole, should the text have to be shortened. */
  rest: string
}

/** A text that is longer than so many bytes gives its beginning and its end, in whole lines where it has some. */
export function shortened({ text, rest }: ToldText, maxBytes: number): string {
  const bytes = Buffer.byteLength(text)
  if (bytes <= maxBytes) return text
  const gap = `\n[… The middle is left out here. ${rest} …]\n`
  const half = Math.floor(((maxBytes - Buffer.byteLength(gap)) / 2) * (text.length / bytes))
  if (half <= 0) return gap.trim()
  const beginning = text.slice(0, half)
  const end = text.slice(-half)
  const lastLine = beginning.lastIndexOf('\n')
  const firstLine = end.indexOf('\n')
  return [
    lastLine > half / 2 ? beginning.slice(0, lastLine) : beginning,
    firstLine !== -1 && firstLine < half / 2 ? end.slice(firstLine + 1) : end,
  ]
    .map((part) => part.toWellFormed())
    .join(gap)
}

/** For texts of which nobody can read the rest. */
export function brief(text: string, maxBytes: number): string {
  return shortened({ text, rest: '' }, maxBytes)
}
