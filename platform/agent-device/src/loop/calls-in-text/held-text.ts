import type { ReplyPart } from '../providers/model-format.ts'
import { beginningAtEnd } from '../providers/thoughts-in-text.ts'
import { isQuoted } from './quotations.ts'
import { MARK, MARKS } from './written-calls.ts'

/** Keeps from the user what may turn out to be a call, until somebody knows. */
export interface HeldText {
  take(part: ReplyPart): void
  /** Shows what is held, but for so many characters of its end. */
  release(rest?: number): void
}

/** An answer may be nothing but a call, with a fence around it or without. */
const MAY_BE_CALL = /^\s*(?:`{0,2}$|```\w*\s*(?:$|[[{<])|[[{])/
/** Calls begin with the name of their tool. */
const MAX_BEGINNING = 200

export function createHeldText(names: readonly string[], say: (part: ReplyPart) => void): HeldText {
  let shown = ''
  let held = ''
  let isCall = false

  function show(length: number): void {
    const text = held.slice(0, length)
    held = held.slice(length)
    const isNothing = text.trim() === '' && shown.trim() === ''
    shown += text
    if (!isNothing) say({ kind: 'text', text })
  }

  function release(rest = 0): void {
    show(Math.max(0, held.length - rest))
    held = ''
    isCall = false
  }

  return {
    take(part) {
      if (part.kind === 'arguments') release()
      if (part.kind !== 'text') return say(part)
      held += part.text
      if (shown === '' && MAY_BE_CALL.test(held)) {
        isCall ||=
          held.search(MARK) !== -1 || names.some((name) => held.includes(`${name}"`) || held.includes(`${name}(`))
        if (held.length < MAX_BEGINNING) return
      }
      if (isCall) return
      const begin = [...held.matchAll(MARK)].find(({ index }) => !isQuoted(shown + held.slice(0, index)))
      isCall = begin !== undefined
      show(begin?.index ?? held.length - Math.max(...MARKS.map((mark) => beginningAtEnd(held, mark))))
    },
    release,
  }
}
