/** A command as a shell takes it apart, as far as that can be told without running it. */
export interface CommandPart {
  /** As it stands there. */
  text: string
  words: readonly CommandWord[]
  /** Whether it holds more than words, such as a variable or a file for its output. */
  isOpen: boolean
  /** What stands between it and the part before it: "&&", "||", "|", "&", or ";", also for a new line. */
  after: string
}

export interface CommandWord {
  /** Without its quotes. */
  text: string
  /** Whether the shell puts names of files in its place. */
  isPattern: boolean
  /** Whether it leads to somebody's home folder. */
  isFromHome: boolean
}

/** Null for what has commands within commands, or another form that only a shell or a terminal understands. */
export function commandParts(command: string): CommandPart[] | null {
  if (CONTROL.test(command)) return null
  const parts: CommandPart[] = []
  let words: CommandWord[] = []
  let word: CommandWord | null = null
  let isOpen = false
  let after = ''
  let start = 0
  let at = 0

  const take = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at
    const found = pattern.exec(command)
    if (found) at += found[0].length
    return found
  }
  const add = (text: string, more: Partial<CommandWord> = {}): void => {
    word = {
      text: (word?.text ?? '') + text,
      isPattern: word?.isPattern ?? false,
      isFromHome: word?.isFromHome ?? false,
      ...more,
    }
  }
  const endWord = (): void => {
    if (word) words.push(word)
    word = null
  }
  const endPart = (end: number): void => {
    endWord()
    const text = command.slice(start, end).trim()
    if (text !== '') parts.push({ text, words, isOpen, after })
    words = []
    isOpen = false
  }

  while (at < command.length) {
    const from = at
    if (take(LINE_GOES_ON) || (word === null && take(HARMLESS_OUTPUT))) continue
    if (take(BLANK)) {
      endWord()
      continue
    }
    const separator = take(SEPARATOR)?.[0]
    if (separator !== undefined) {
      const isEmpty = command.slice(start, from).trim() === ''
      endPart(from)
      // After a sign such as "|" the next line goes on with it.
      if (separator !== '\n') after = separator === '|&' ? '|' : separator
      else if (!isEmpty) after = ';'
      start = at
      continue
    }
    const quoted = take(SINGLE_QUOTED) ?? take(DOUBLE_QUOTED)
    if (quoted) {
      const isDouble = quoted[0].startsWith('"')
      isOpen ||= isDouble && VARIABLE.test(quoted[1]!)
      add(isDouble ? quoted[1]!.replaceAll(/\\(["\\$`\n])/g, (_, escaped: string) => escaped.trim()) : quoted[1]!)
    } else if (take(ESCAPED)) {
      add(command[at - 1]!)
    } else if (take(REDIRECTION) ?? take(PLAIN_VARIABLE)) {
      isOpen = true
    } else if (take(PATTERN)) {
      add(command[from]!, { isPattern: true })
    } else if (take(HOME)) {
      const isFromHome = word === null || /[=:]$/.test((word as CommandWord).text)
      add('~', isFromHome ? { isFromHome } : {})
    } else {
      const plain = take(word === null ? PLAIN_START : PLAIN)
      if (!plain) return null
      add(plain[0])
    }
  }
  endPart(command.length)
  return parts
}

/** Even within quotes, a terminal takes them for keys. */
// oxlint-disable-next-line no-control-regex
const CONTROL = /[\0-\x08\x0b-\x1f\x7f]/
/** Nothing is written anywhere by them. */
const HARMLESS_OUTPUT = /2>(?:&1|\/dev\/null)(?=$|[ \t\n;|&])/y
const LINE_GOES_ON = /\\\n/y
const BLANK = /[ \t]+/y
const SEPARATOR = /&&|\|\||\|&|[;|\n]|&(?!>)/y
const SINGLE_QUOTED = /'([^']*)'/y
/** What is run within quotes may have quotes of its own. */
const DOUBLE_QUOTED = /"((?:[^"\\`$]|\\[^]|\$(?![{([]))*)"/y
const VARIABLE = /(?<!\\)(?:\\\\)*\$[\w@*#?$!-]/
const ESCAPED = /\\[^]/y
const REDIRECTION = /&?>>?[&|]?|<&?(?![<(])/y
const PLAIN_VARIABLE = /\$(?![{(['"])/y
const PATTERN = /[*?[]/y
const HOME = /~/y
const PLAIN = /[^\0-\x20\x7f"'\\`$(){}<>|&;~*?[]+/y
const PLAIN_START = /(?!#)[^\0-\x20\x7f"'\\`$(){}<>|&;~*?[]+/y
