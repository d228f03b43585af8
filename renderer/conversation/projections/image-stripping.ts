/**
 * Takes pictures with the given addresses out of markdown, except from code blocks. An address can be a whole picture
 * with megabytes of text, so it never becomes part of a pattern.
 */
export function withoutImages(text: string, sources: readonly string[]): string {
  const lowerCase = text.toLowerCase()
  const used = sources.filter((source) => lowerCase.includes(source.toLowerCase()))
  if (used.length === 0) return text
  let isCode = false
  return text
    .split(/(\r?\n)/)
    .map((line) => {
      const isFence = /^\s{0,3}(?:```|~~~)/.test(line)
      if (isFence) isCode = !isCode
      return isFence || isCode ? line : withoutTags(withoutMarkdownImages(line, used), used)
    })
    .join('')
}

/** `![words](address "title")`, with the address also between angle brackets. */
function withoutMarkdownImages(line: string, sources: readonly string[]): string {
  let kept = ''
  let done = 0
  for (let start = line.indexOf('!['); start >= 0;) {
    const altEnd = findClosingBracket(line, start + 2)
    if (altEnd < 0) break
    const end = line[altEnd + 1] === '(' ? findImageEnd(line, altEnd + 2, sources) : -1
    if (end >= 0) {
      kept += line.slice(done, start)
      done = end
    }
    start = line.indexOf('![', Math.max(altEnd, end))
  }
  return kept + line.slice(done)
}

/** A backslash takes the meaning from the character after it. */
function findClosingBracket(line: string, from: number): number {
  for (let index = from; index < line.length; index++) {
    if (line[index] === '\\') index++
    else if (line[index] === ']') return index
  }
  return -1
}

/** Answers where the image ends when its address is one of the sources, else -1. */
function findImageEnd(line: string, from: number, sources: readonly string[]): number {
  const opening = matchAt(/\s*<?/y, line, from)
  const start = from + opening.length
  for (const source of sources) {
    const end = start + source.length
    if (!isSame(line.slice(start, end), source)) continue
    const closing = matchAt(opening.endsWith('<') ? AFTER_BRACKETED_ADDRESS : AFTER_ADDRESS, line, end)
    if (closing) return end + closing.length
  }
  return -1
}

const AFTER_ADDRESS = /(?:\s+(?:"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|\((?:\\.|[^)\\])*\)))?\s*\)/y
const AFTER_BRACKETED_ADDRESS = new RegExp(`>${AFTER_ADDRESS.source}`, 'y')

function withoutTags(line: string, sources: readonly string[]): string {
  let kept = ''
  let done = 0
  for (const { index: start } of line.matchAll(/<img\b/gi)) {
    const end = line.indexOf('>', start) + 1
    if (end === 0) break
    const tag = line.slice(start, end)
    const [, , quoted, bare] =
      /^<img\b[^>]*?[\s"'/]src\s*=\s*(?:(["'])(.*?)\1|([^\s"'>]+?)(?=\s|\/?>))/i.exec(tag) ?? []
    const address = quoted ?? bare
    if (start >= done && address !== undefined && sources.some((source) => isSame(address, source))) {
      kept += line.slice(done, start)
      done = end
    }
  }
  return kept + line.slice(done)
}

function isSame(text: string, source: string): boolean {
  return text.length === source.length && text.toLowerCase() === source.toLowerCase()
}

function matchAt(pattern: RegExp, text: string, index: number): string {
  pattern.lastIndex = index
  return pattern.exec(text)?.[0] ?? ''
}
