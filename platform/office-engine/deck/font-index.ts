import { closeSync, openSync, readdirSync, readSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'

/** One font of this computer. A file may hold several. */
export interface FontFace {
  file: string
  /** Its place among the fonts of the file. */
  index: number
  /** In every language that the font knows, in lower case. */
  families: readonly string[]
  weight: number
  isItalic: boolean
  isSymbol: boolean
  /** Whether it can draw a sign. */
  has(codePoint: number): boolean
}

export interface FontStyle {
  isBold: boolean
  isItalic: boolean
}

export interface FontIndex {
  /** The nearest in style of that name. */
  find(family: string, style: FontStyle): FontFace | undefined
  /** The one that is best for a sign of which the wanted fonts have none. */
  findWith(codePoint: number, style: FontStyle): FontFace | undefined
  /** Of all that is installed: another one, and slides may look different. */
  readonly fingerprint: string
}

/** Reads little more than the names of the fonts, so it takes some 30 ms. */
export function indexFonts(folders: readonly string[] = fontFolders()): FontIndex {
  const faces = folders.flatMap(filesBelow).sort().flatMap(readFaces)
  const byFamily = new Map<string, FontFace[]>()
  for (const face of faces) {
    for (const family of face.families) byFamily.set(family, [...(byFamily.get(family) ?? []), face])
  }
  const withSign = new Map<string, FontFace | undefined>()

  function find(family: string, style: FontStyle): FontFace | undefined {
    return nearest(byFamily.get(family.toLowerCase()) ?? [], style)
  }

  function search(codePoint: number, style: FontStyle): FontFace | undefined {
    const usual = USUAL_FAMILIES.map((family) => find(family, style))
    const known = usual.find((face) => face?.has(codePoint))
    return (
      known ??
      nearest(
        faces.filter((face) => !face.isSymbol && face.has(codePoint)),
        style,
      )
    )
  }

  return {
    find,
    findWith(codePoint, style) {
      const key = `${codePoint} ${style.isBold} ${style.isItalic}`
      if (!withSign.has(key)) withSign.set(key, search(codePoint, style))
      return withSign.get(key)
    },
    fingerprint: faces.map(({ file, index }) => `${path.basename(file)}:${index}`).join('\n'),
  }
}

/** Asked first for signs of any script: whole families that come with systems. */
const USUAL_FAMILIES = (
  'Arial, Liberation Sans, Segoe UI, Helvetica Neue, DejaVu Sans, Noto Sans, PingFang SC, Microsoft YaHei, ' +
  'Noto Sans CJK SC, Noto Sans SC, Source Han Sans SC, WenQuanYi Micro Hei, Segoe UI Symbol, Apple Symbols, ' +
  'Noto Sans Symbols, Noto Sans Symbols2'
).split(', ')

function nearest(faces: readonly FontFace[], { isBold, isItalic }: FontStyle): FontFace | undefined {
  const distance = (face: FontFace): number =>
    Math.abs(face.weight - (isBold ? 700 : 400)) + (face.isItalic === isItalic ? 0 : 1000)
  let best: FontFace | undefined
  for (const face of faces) if (!best || distance(face) < distance(best)) best = face
  return best
}

function fontFolders(): string[] {
  const home = homedir()
  switch (process.platform) {
    case 'darwin':
      return ['/System/Library/Fonts', '/Library/Fonts', path.join(home, 'Library/Fonts')]
    case 'win32':
      return [
        path.join(process.env.SystemRoot ?? 'C:\\Windows', 'Fonts'),
        path.join(process.env.LOCALAPPDATA ?? path.join(home, 'AppData/Local'), 'Microsoft/Windows/Fonts'),
      ]
    default: {
      const own = process.env.XDG_DATA_HOME ?? path.join(home, '.local/share')
      return ['/usr/share/fonts', '/usr/local/share/fonts', path.join(own, 'fonts'), path.join(home, '.fonts')]
    }
  }
}

function filesBelow(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { recursive: true, withFileTypes: true })
    return entries
      .filter(({ name }) => /\.(ttf|otf|ttc|otc)$/i.test(name))
      .map((file) => path.join(file.parentPath, file.name))
  } catch {
    // Few systems have all of these folders.
    return []
  }
}

/** None of a file that can't be read, or that holds pictures in place of outlines. */
function readFaces(file: string): FontFace[] {
  try {
    return withFile(file, (read) => {
      const header = read(0, 12)
      const isCollection = header.toString('latin1', 0, 4) === 'ttcf'
      const count = isCollection ? Math.min(header.readUInt32BE(8), MAX_FACES) : 1
      const offsets = isCollection ? read(12, count * 4) : Buffer.alloc(4)
      return Array.from({ length: count }, (_, index) =>
        readFace(file, index, offsets.readUInt32BE(index * 4), read),
      ).flat()
    })
  } catch {
    return []
  }
}

const MAX_FACES = 64
/** Longer tables of names and signs are none. */
const MAX_TABLE = 8 * 1024 * 1024

type Read = (start: number, length: number) => Buffer

function withFile<Result>(file: string, use: (read: Read) => Result): Result {
  const descriptor = openSync(file, 'r')
  try {
    return use((start, length) => {
      if (length > MAX_TABLE) throw new RangeError('This table is too long')
      const bytes = Buffer.alloc(length)
      readSync(descriptor, bytes, 0, length, start)
      return bytes
    })
  } finally {
    closeSync(descriptor)
  }
}

function readFace(file: string, index: number, start: number, read: Read): FontFace[] {
  const tables = new Map<string, { offset: number; length: number }>()
  const count = read(start, 12).readUInt16BE(4)
  const directory = read(start + 12, count * 16)
  for (let entry = 0; entry < directory.length; entry += 16) {
    const place = { offset: directory.readUInt32BE(entry + 8), length: directory.readUInt32BE(entry + 12) }
    tables.set(directory.toString('latin1', entry, entry + 4), place)
  }
  const table = (name: string, length?: number): Buffer | undefined => {
    const place = tables.get(name)
    return place && read(place.offset, Math.min(place.length, length ?? Infinity))
  }
  const names = table('name')
  const signs = tables.get('cmap')
  if (!names || !signs || !(tables.has('glyf') || tables.has('CFF ') || tables.has('CFF2'))) return []
  const style = table('OS/2', 64)
  const selection = style && style.length >= 64 ? style.readUInt16BE(62) : 0
  const families = namesIn(names, FAMILY_NAMES)
  // Not every font is marked as what its name says.
  const isCalledItalic = namesIn(names, STYLE_NAMES).some((name) => /italic|oblique/.test(name))
  let has: FontFace['has'] | undefined
  return [
    {
      file,
      index,
      families,
      weight: style && style.length >= 6 ? style.readUInt16BE(4) : 400,
      isItalic: isCalledItalic || (selection & 0x201) !== 0,
      isSymbol: families.some((family) => /symbol|wingdings|webdings|dingbats|emoji/.test(family)),
      has(codePoint) {
        has ??= withFile(file, (readAgain) => signsIn(readAgain(signs.offset, signs.length)))
        return has(codePoint)
      },
    },
  ]
}

/** Names by which documents call a font: its family, also the typographic one, and its full name. */
const FAMILY_NAMES = [1, 4, 16]
const STYLE_NAMES = [2, 17]

/** In lower case. */
function namesIn(names: Buffer, wanted: readonly number[]): string[] {
  const found = new Set<string>()
  const texts = names.readUInt16BE(4)
  for (let record = 0; record < names.readUInt16BE(2); record += 1) {
    const at = 6 + record * 12
    if (!wanted.includes(names.readUInt16BE(at + 6))) continue
    const start = texts + names.readUInt16BE(at + 10)
    const bytes = Buffer.from(names.subarray(start, start + names.readUInt16BE(at + 8)))
    const isWide = names.readUInt16BE(at) !== 1 && bytes.length % 2 === 0
    const name = isWide ? bytes.swap16().toString('utf16le') : bytes.toString('latin1')
    if (name.trim() !== '') found.add(name.trim().toLowerCase())
  }
  return [...found]
}

/** Reads the table that says which signs a font has: as ranges (format 12), or for the first 65,536 (format 4). */
function signsIn(table: Buffer): FontFace['has'] {
  const subtables = Array.from({ length: table.readUInt16BE(2) }, (_, index) => {
    const offset = table.readUInt32BE(4 + index * 8 + 4)
    return { isSymbol: table.readUInt32BE(4 + index * 8) === 0x30000, offset, format: table.readUInt16BE(offset) }
  })
  const whole = subtables.find(({ format }) => format === 12)
  if (whole) return hasInRanges(table.subarray(whole.offset))
  const basic = subtables.find(({ format }) => format === 4)
  if (!basic) return () => false
  const has = hasInSegments(table.subarray(basic.offset))
  // Symbol fonts keep their first 256 signs in the private area.
  return basic.isSymbol ? (codePoint) => has(codePoint) || (codePoint < 0x100 && has(0xf000 + codePoint)) : has
}

function hasInRanges(table: Buffer): FontFace['has'] {
  const count = table.readUInt32BE(12)
  return (codePoint) => {
    const range = firstThat(count, (index) => table.readUInt32BE(16 + index * 12 + 4) >= codePoint)
    return range < count && table.readUInt32BE(16 + range * 12) <= codePoint
  }
}

function hasInSegments(table: Buffer): FontFace['has'] {
  const count = table.readUInt16BE(6) / 2
  const column = (number: number, index: number): number => 14 + number * count * 2 + (number > 0 ? 2 : 0) + index * 2
  return (codePoint) => {
    if (codePoint > 0xfffe) return false
    const segment = firstThat(count, (index) => table.readUInt16BE(column(0, index)) >= codePoint)
    if (segment === count) return false
    const start = table.readUInt16BE(column(1, segment))
    if (start > codePoint) return false
    const place = column(3, segment)
    const offset = table.readUInt16BE(place)
    const glyph = offset === 0 ? codePoint : table.readUInt16BE(place + offset + (codePoint - start) * 2)
    return glyph !== 0 && (offset !== 0 || ((codePoint + table.readUInt16BE(column(2, segment))) & 0xffff) !== 0)
  }
}

/** The first index of which something is true, and of all after it too; `count` if there is none. */
function firstThat(count: number, isTrue: (index: number) => boolean): number {
  let start = 0
  let end = count
  while (start < end) {
    const middle = (start + end) >> 1
    if (isTrue(middle)) end = middle
    else start = middle + 1
  }
  return start
}
