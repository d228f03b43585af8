/** What terminals and programs tell one another between the text: colours, titles, keys without a character. */
// oxlint-disable-next-line no-control-regex
export const ESCAPE_SEQUENCE = /\x1b(?:[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)|\[[0-?]*[ -/]*[@-~]|[ -/]+[0-~]|[^])/g

/** One that has only begun. */
// oxlint-disable-next-line no-control-regex
export const OPEN_SEQUENCE = /\x1b(?:[\]PX^_][^\x07\x1b]{0,4096}\x1b?|\[[0-?]*[ -/]*|[ -/]*)$/
