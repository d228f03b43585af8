import type { Plugin } from 'rolldown'

/**
 * Writes all other letters as escapes. One of them in a file, as a curly quotation mark, and Node and the engine take twice
 * the memory for all of it, and thrice the time to read it.
 */
export function asciiCode(): Plugin {
  return {
    name: 'ascii-code',
    // Last of all, or the bundler would write letters again. Line for line, so the source map stays right.
    generateBundle(_, bundle) {
      for (const part of Object.values(bundle)) if (part.type === 'chunk') part.code = inAscii(part.code)
    },
  }
}

/** For code and JSON. What consists of other letters stays as it is: escaped it would only be larger. */
export function inAscii(text: string): string {
  const escaped = text.replace(ESCAPE_OR_OTHER, escapeOther)
  return escaped.length < text.length * 2 ? escaped : text
}

/** An escaped letter is one with its backslash. */
const ESCAPE_OR_OTHER = /\\[^]|[\u0080-\uffff]/g

function escapeOther(text: string): string {
  const code = text.charCodeAt(text.length - 1)
  return code < 128 ? text : `\\u${code.toString(16).padStart(4, '0')}`
}
