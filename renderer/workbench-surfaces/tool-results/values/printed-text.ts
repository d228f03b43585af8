import stripAnsi from 'strip-ansi'

/** What a command has printed, as a terminal would show it, but without colours. */
export function printedText(text: string): string {
  // A progress bar writes the same line again and again.
  return stripAnsi(text)
    .replaceAll(/\r+(?=\n|$)/g, '')
    .replaceAll(/[^\n]*\r/g, '')
}
