// The numbers by which X11 names keys. Characters of Latin-1 have their own code, all others this much more.
const UNICODE = 0x1_00_00_00
const LAST_LATIN_1 = 0xff

export const SHIFT = 0xffe1
export const CAPS_LOCK = 0xffe5
const F1 = 0xffbe

const NAMED: Record<string, number> = {
  enter: 0xff0d,
  return: 0xff0d,
  tab: 0xff09,
  escape: 0xff1b,
  esc: 0xff1b,
  backspace: 0xff08,
  delete: 0xffff,
  del: 0xffff,
  insert: 0xff63,
  home: 0xff50,
  end: 0xff57,
  pageup: 0xff55,
  pagedown: 0xff56,
  left: 0xff51,
  up: 0xff52,
  right: 0xff53,
  down: 0xff54,
  arrowleft: 0xff51,
  arrowup: 0xff52,
  arrowright: 0xff53,
  arrowdown: 0xff54,
  menu: 0xff67,
  printscreen: 0xff61,
  space: 0x20,
  plus: 0x2b,
}

const MODIFIERS: Record<string, number> = {
  ctrl: 0xffe3,
  control: 0xffe3,
  alt: 0xffe9,
  option: 0xffe9,
  shift: SHIFT,
  meta: 0xffeb,
  cmd: 0xffeb,
  command: 0xffeb,
  super: 0xffeb,
  win: 0xffeb,
}

export function keysymOf(character: string): number {
  if (character === '\n' || character === '\r') return NAMED.enter!
  if (character === '\t') return NAMED.tab!
  const code = character.codePointAt(0)!
  return code <= LAST_LATIN_1 ? code : UNICODE + code
}

/** The keys of "Ctrl+Shift+S", in the order in which they go down. Null when one of them is unknown. */
export function keysymsOfHotkey(hotkey: string): number[] | null {
  // What ends with a plus means that key.
  const names = hotkey
    .toLowerCase()
    .trim()
    .replace(/\+\s*\+$/, '+plus')
    .split('+')
  const keysyms = names
    .map((name) => name.trim())
    .filter(Boolean)
    .map(keysymOfName)
  return keysyms.length === 0 || keysyms.includes(null) ? null : (keysyms as number[])
}

function keysymOfName(name: string): number | null {
  const plain = name.replaceAll(/[\s_-]/g, '')
  const known = new Map(Object.entries({ ...NAMED, ...MODIFIERS })).get(plain)
  if (known) return known
  const [, number] = /^f(\d{1,2})$/.exec(plain) ?? []
  if (number && Number(number) >= 1 && Number(number) <= 24) return F1 + Number(number) - 1
  return Array.from(name).length === 1 ? keysymOf(name) : null
}
