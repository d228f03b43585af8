/**
 * Walks a JSON text once by hand to find what `JSON.parse` lets through, and only then parses it.
 * The scanner keeps one position in the text, which each of its methods moves forward, and it
 * builds no result. Objects and lists call back into `value` one level deeper, so the depth limit
 * also bounds the recursion. Each refusal is thrown as an error.
 */
const MAX_NESTING_BOUND = 127

/**
 * Reads JSON that has to be without doubt: no key twice in one object, no broken characters, and nothing nested deeper
 * than told. `validateNumber` gets the text of each number, and throws to refuse it.
 */
export function parseBoundedJson(
  text: string,
  maximumDepth: number,
  validateNumber: (text: string) => void = requireFinite,
): unknown {
  // The outermost value has depth 0. With a maximum of 0, `[]` passes, but `[1]` is refused
  // because its member has depth 1.
  if (!Number.isInteger(maximumDepth) || maximumDepth < 0 || maximumDepth > MAX_NESTING_BOUND) {
    throw new Error('Invalid JSON nesting bound')
  }
  const scanner = new Scanner(text, maximumDepth, validateNumber)
  // The scan has to come first: `JSON.parse` silently keeps the last of two equal keys, so the
  // result would no longer show them.
  scanner.value(0)
  scanner.end()
  return JSON.parse(text) as unknown
}

export function refuseJson(detail: string): never {
  throw new Error(`Invalid JSON document: ${detail}`)
}

function requireFinite(text: string): void {
  // A number can be well written and still too large: `1e999` becomes Infinity and is refused.
  if (!Number.isFinite(Number(text))) refuseJson('invalid scalar')
}

const NUMBER = /^-?(0|[1-9]\d*)(\.\d+)?([eE][+-]?\d+)?$/

class Scanner {
  #at = 0
  readonly #text: string
  readonly #maximumDepth: number
  readonly #validateNumber: (text: string) => void

  constructor(text: string, maximumDepth: number, validateNumber: (text: string) => void) {
    this.#text = text
    this.#maximumDepth = maximumDepth
    this.#validateNumber = validateNumber
  }

  value(depth: number): void {
    if (depth > this.#maximumDepth) refuseJson('nesting exceeds contract')
    const first = this.#next()
    if (first === '"') this.#string()
    else if (first === '{') this.#members('}', depth, new Set())
    else if (first === '[') this.#members(']', depth)
    else this.#scalar()
  }

  end(): void {
    if (this.#next() !== '') refuseJson('trailing data')
  }

  /** Members of an object have keys, which are collected. */
  #members(closing: string, depth: number, keys?: Set<string>): void {
    this.#at += 1
    // An empty object or list ends here. After a comma a member must follow, so `[1,]` fails as an
    // invalid scalar and `{"a":1,}` fails for want of a string.
    if (this.#take(closing)) return
    do {
      if (keys) this.#key(keys)
      this.value(depth + 1)
      if (this.#take(closing)) return
    } while (this.#take(','))
    refuseJson('expected separator')
  }

  #key(keys: Set<string>): void {
    if (this.#next() !== '"') refuseJson('expected string')
    const key = this.#string()
    if (keys.has(key)) refuseJson('duplicate field')
    keys.add(key)
    if (!this.#take(':')) refuseJson('expected colon')
  }

  #string(): string {
    // The position must be on the opening quote, where `#next` has left it.
    const start = this.#at
    let end = start + 1
    // A backslash takes the next character with it, so an escaped quote doesn't end the string.
    while (end < this.#text.length && this.#text[end] !== '"') end += this.#text[end] === '\\' ? 2 : 1
    if (end >= this.#text.length) refuseJson('unterminated string')
    this.#at = end + 1
    // `JSON.parse` judges the escapes and control characters, and throws its own SyntaxError for
    // bad ones.
    const string = JSON.parse(this.#text.slice(start, this.#at)) as string
    if (!string.isWellFormed()) refuseJson('invalid Unicode string')
    return string
  }

  #scalar(): void {
    const start = this.#at
    // Reads up to a blank or a sign that can follow a value. What lies between must be a literal
    // or a number as a whole, so `1x` is refused, and so is an empty piece.
    while (this.#at < this.#text.length && !' \t\r\n,]}'.includes(this.#text.charAt(this.#at))) this.#at += 1
    const scalar = this.#text.slice(start, this.#at)
    if (scalar === 'true' || scalar === 'false' || scalar === 'null') return
    if (!NUMBER.test(scalar)) refuseJson('invalid scalar')
    this.#validateNumber(scalar)
  }

  #take(sign: string): boolean {
    const isNext = this.#next() === sign
    if (isNext) this.#at += 1
    return isNext
  }

  /** The next character that isn't white space; empty at the end. */
  #next(): string {
    // The length check also ends the loop: at the end `charAt` gives an empty string, which
    // `includes` finds in any text.
    while (this.#at < this.#text.length && ' \t\r\n'.includes(this.#text.charAt(this.#at))) this.#at += 1
    return this.#text.charAt(this.#at)
  }
}
