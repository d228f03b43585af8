import stripAnsi from 'strip-ansi'

/** What a command has printed, as a terminal would show it, but without colours. */
export function printedText(text: string): string {
  return stripAnsi(text).split('\n').map(lastWritten).join('\n')
}

/** A progress bar writes the same line again and again. */
function lastWritten(line: string): string {
  let end = line.length
  while (line[end - 1] === '\r') end--
  return line.slice(line.lastIndexOf('\r', end - 1) + 1, end)
}
