/** What somebody else has written, so that nothing of it escapes whoever has to decide about it. */

/**
 * Control characters erase text, fill it with blanks, or turn its direction around, so that a command reads as another
 * one. They show as marks.
 */
export function withVisibleControls(text: string): string {
  return text.replaceAll(CONTROLS, (character) => {
    const code = character.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')
    return `⟨U+${code}⟩`
  })
}

/** A name that stands in a quotation, which it can't end by itself: its own marks go. */
export function withoutQuotationMarks(name: string): string {
  return name.replaceAll(/["“”„‟«»「」『』〝〞＂]/g, '').trim()
}

/** Leaves one of several empty lines, which push the rest out of sight. */
export function withFewEmptyLines(text: string): string {
  return text.replaceAll(/\n(?:[^\S\n]*\n){2,}/g, '\n\n')
}

/** Also letters that are blank. What joins letters and pictures of many languages stays as it is. */
const CONTROLS =
  // oxlint-disable-next-line no-control-regex
  /[\0-\x08\x0B\x0C\x0E-\x1F\x7F-\x9F\xAD\u061C\u115F\u1160\u200B\u200E\u200F\u2028-\u202E\u2060-\u206F\u2800\u3164\uFEFF\uFFA0]|\r(?!\n)/g
