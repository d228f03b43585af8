/*
 * Parses the load commands into segments and sections with 64-bit ranges and throws at the first
 * contradiction. The header fixes the region the commands may occupy, the walk over it reads
 * segments with their sections and collects entries, and only then are overlaps and the entry
 * examined across the whole file. Later steps lean on earlier ones: the overlap check needs ends
 * that fit into 64 bits, and translating the entry needs sections whose file and memory offsets
 * agree. One DataView is passed along and is only read.
 */
import { RuntimeCandidateContractError } from './runtime-candidate-errors.ts'

/** What a sound executable is made of. */
export interface MachOSummary {
  readonly arch: string
  /**
   * Without the 32 bytes of the header: commands that end at byte 512 give 480.
   */
  readonly commandBytes: number
  readonly commandCount: number
  /**
   * Counts only sections that pass `isCode`, not those that merely bear the name.
   */
  readonly codeSectionCount: number
  readonly cpuSubtype: number
  readonly cpuType: number
  readonly entryKind: 'main' | 'unixthread'
  /**
   * Decimal text, because a 64-bit value may be larger than a number can hold exactly.
   */
  readonly entryValue: string
  readonly fileType: number
  readonly segmentCount: number
}

/**
 * Accepts only an executable of one architecture whose parts agree with one another, lie inside the file and hold the
 * place where the program begins. Names and numbers are those of the format.
 */
export function inspectThinMachOExecutable(
  bytes: Uint8Array | string | undefined,
  expectedArch: string,
): Readonly<MachOSummary> {
  const file = typeof bytes === 'string' ? Buffer.from(bytes) : (bytes ?? new Uint8Array())
  // A Buffer may be a slice of a larger ArrayBuffer, so its offset and length must be passed on,
  // or reading would start in foreign bytes.
  const view = new DataView(file.buffer, file.byteOffset, file.byteLength)
  const cpu = ARCHITECTURES.get(expectedArch)
  if (!cpu) throw new RuntimeCandidateContractError('UNSUPPORTED_TARGET', 'runtime candidate target is unsupported')
  const region = readHeader(view, cpu)

  const { segments, entries } = readCommands(view, region, cpu)
  const sections = segments.flatMap((segment) => segment.sections)
  const backed = sections.filter(({ isFileBacked }) => isFileBacked)
  refuseOverlap(
    'segment file',
    segments.map(({ file: range }) => range),
  )
  refuseOverlap(
    'segment virtual',
    segments.map(({ memory }) => memory),
  )
  refuseOverlap(
    'section file',
    backed.map(({ file: range }) => range),
  )
  refuseOverlap(
    'section virtual',
    sections.map(({ memory }) => memory),
  )

  const [entry] = entries
  // Two entry commands are as wrong as none, even if they are of the same kind or name the same
  // place.
  if (!entry || entries.length > 1) return invalid('Mach-O executable must have exactly one entry command')
  const codeSections = segments.flatMap((segment) =>
    segment.sections
      .filter((section) => isCode(section, segment, BigInt(region.end)))
      .map((section) => ({ segment, section })),
  )
  if (codeSections.length === 0) invalid('Mach-O executable has no file-backed __TEXT/__text code section')
  if (!codeSections.some(({ segment, section }) => holdsEntry(segment, section, entry))) {
    invalid('Mach-O entry is outside file-backed executable code')
  }

  return Object.freeze({
    arch: expectedArch,
    commandBytes: region.end - HEADER_BYTES,
    commandCount: region.commandCount,
    codeSectionCount: codeSections.length,
    cpuSubtype: cpu.subtype,
    cpuType: cpu.type,
    entryKind: entry.kind,
    entryValue: String(entry.value),
    fileType: MH_EXECUTE,
    segmentCount: segments.length,
  })
}

interface Cpu {
  type: number
  subtype: number
  threadFlavor: number
  /**
   * Counted in units of 4 bytes, and compared with the count that the command itself declares.
   */
  threadWords: number
  /**
   * Counted from the start of the command, not of the state: on arm64, 16 bytes of command header
   * and 32 registers of 8 bytes come before it, which makes 272.
   */
  programCounterOffset: number
}

const ARCHITECTURES: ReadonlyMap<string, Cpu> = new Map([
  ['arm64', { type: 0x0100000c, subtype: 0, threadFlavor: 6, threadWords: 68, programCounterOffset: 272 }],
  ['x64', { type: 0x01000007, subtype: 3, threadFlavor: 4, threadWords: 42, programCounterOffset: 144 }],
])

const MH_MAGIC_64 = 0xfeedfacf
const MH_EXECUTE = 2
const LC_UNIXTHREAD = 0x5
const LC_SEGMENT_64 = 0x19
const LC_MAIN = 0x80000028
const VM_PROT_EXECUTE = 0x4
/**
 * Two flags in one mask. The test is for a nonzero result, so either of them marks a section as
 * code.
 */
const S_ATTR_INSTRUCTIONS = 0x80000400
const ZEROFILL_TYPES: ReadonlySet<number> = new Set([0x1, 0xc, 0x12])

const HEADER_BYTES = 32
const SEGMENT_BYTES = 72
const SECTION_BYTES = 80
const MAX_LOAD_COMMANDS = 4096
const MAX_LOAD_COMMAND_BYTES = 64 * 1024 * 1024
const MAX_U64 = 2n ** 64n - 1n

/** Half-open. */
interface Range {
  /**
   * BigInt, since addresses and sizes use the full 64 bits and a number is exact only up to 2 **
   * 53.
   */
  start: bigint
  end: bigint
}

interface Section {
  isNamedText: boolean
  isFileBacked: boolean
  flags: number
  /**
   * Empty, at the declared offset, if the section is not backed by the file.
   */
  file: Range
  memory: Range
}

interface Segment {
  isNamedText: boolean
  initialProtection: number
  file: Range
  memory: Range
  sections: Section[]
}

interface Entry {
  kind: 'main' | 'unixthread'
  /** A place in the file for "main", else an address. */
  value: bigint
}

interface CommandRegion {
  commandCount: number
  end: number
}

function readHeader(view: DataView, cpu: Cpu): CommandRegion {
  // The length comes first, so that a short file is refused here and the fixed header fields can
  // be read without a RangeError.
  if (view.byteLength < HEADER_BYTES || word(view, 0) !== MH_MAGIC_64) {
    invalid('runtime candidate is not a thin 64-bit Mach-O executable')
  }
  if (word(view, 4) !== cpu.type) mismatch('architecture')
  if (word(view, 8) !== cpu.subtype) mismatch('subtype')
  if (word(view, 12) !== MH_EXECUTE) invalid('runtime candidate Mach-O file type is not MH_EXECUTE')
  if (word(view, 28) !== 0) invalid('runtime candidate Mach-O reserved header field is nonzero')
  const commandCount = word(view, 16)
  const commandBytes = word(view, 20)
  // A command takes at least 8 bytes, so a count that cannot fit is refused before the walk
  // begins. Because the region also ends inside the file, reads bounded by `end` stay within the
  // view.
  const isSound =
    commandCount >= 1 &&
    commandCount <= MAX_LOAD_COMMANDS &&
    commandBytes >= 1 &&
    commandBytes <= MAX_LOAD_COMMAND_BYTES &&
    commandCount * 8 <= commandBytes &&
    HEADER_BYTES + commandBytes <= view.byteLength
  if (!isSound) invalid('runtime candidate Mach-O load-command region is invalid')
  return { commandCount, end: HEADER_BYTES + commandBytes }
}

function readCommands(
  view: DataView,
  { commandCount, end }: CommandRegion,
  cpu: Cpu,
): { segments: Segment[]; entries: Entry[] } {
  const segments: Segment[] = []
  const entries: Entry[] = []
  let at = HEADER_BYTES
  for (let index = 0; index < commandCount; index++) {
    if (end - at < 8) invalid('Mach-O load command is truncated')
    const size = word(view, at + 4)
    // A size of at least 8 makes the walk advance, and the limit of `end - at` keeps the whole
    // command inside the region. Commands of other kinds pass through the same checks and are then
    // skipped.
    if (size < 8 || size % 8 !== 0 || size > end - at) invalid('Mach-O load command size or alignment is invalid')
    const command = word(view, at)
    if (command === LC_SEGMENT_64) segments.push(readSegment(view, at, size))
    if (command === LC_MAIN) {
      if (size !== 24) invalid('LC_MAIN command size is invalid')
      entries.push({ kind: 'main', value: long(view, at + 8) })
    }
    if (command === LC_UNIXTHREAD) entries.push({ kind: 'unixthread', value: readProgramCounter(view, at, size, cpu) })
    at += size
  }
  // Too small a count leaves bytes behind: three commands of the small executable end at 488,
  // while its region ends at 512.
  if (at !== end) invalid('Mach-O load commands do not consume the declared region')
  if (segments.length === 0) invalid('Mach-O executable has no segment')
  return { segments, entries }
}

function readSegment(view: DataView, at: number, size: number): Segment {
  if (size < SEGMENT_BYTES) invalid('LC_SEGMENT_64 command is truncated')
  const sectionCount = word(view, at + 64)
  // Exact equality means that the section loop below reads only within this command, however large
  // the declared count is.
  if (SEGMENT_BYTES + sectionCount * SECTION_BYTES !== size) {
    invalid('LC_SEGMENT_64 section table does not consume its command')
  }
  const memory = rangeOf(long(view, at + 24), long(view, at + 32), 'Mach-O segment virtual range')
  const file = fileRangeOf(view, long(view, at + 40), long(view, at + 48), 'Mach-O segment file range')
  if (file.end - file.start > memory.end - memory.start) invalid('Mach-O segment file size exceeds virtual size')
  const maximumProtection = word(view, at + 56)
  const initialProtection = word(view, at + 60)
  // Finds bits that are granted at the start but missing from the maximum: 7 against 3 leaves 4,
  // so the segment is refused.
  if ((initialProtection & ~maximumProtection) !== 0) {
    invalid('Mach-O segment initial protection exceeds maximum protection')
  }

  const isNamedText = isNamed(view, at + 8, TEXT_SEGMENT)
  // The sections are still missing when the segment is handed to `readSection`, which needs only
  // its two ranges.
  const segment: Segment = { isNamedText, initialProtection, file, memory, sections: [] }
  for (let index = 0; index < sectionCount; index++) {
    segment.sections.push(readSection(view, at + SEGMENT_BYTES + index * SECTION_BYTES, segment, at + 8))
  }
  return segment
}

function readSection(view: DataView, at: number, segment: Segment, segmentNameAt: number): Section {
  // Names fill 16 bytes, so two 64-bit comparisons cover them, padding included.
  const isOwn =
    long(view, at + 16) === long(view, segmentNameAt) && long(view, at + 24) === long(view, segmentNameAt + 8)
  if (!isOwn) invalid('Mach-O section segment name does not match its segment')
  // An exponent of two, not a number of bytes: 4 asks for multiples of 16.
  const alignment = word(view, at + 52)
  if (alignment > 63) invalid('Mach-O section alignment is invalid')

  const size = long(view, at + 40)
  const memory = rangeOf(long(view, at + 32), size, 'Mach-O section virtual range')
  if (!contains(segment.memory, memory)) invalid('Mach-O section escapes its segment virtual range')
  if (!isAligned(memory.start, alignment)) invalid('Mach-O section virtual address is misaligned')

  const flags = word(view, at + 64)
  const isZerofill = ZEROFILL_TYPES.has(flags & 0xff)
  const offset = BigInt(word(view, at + 48))
  if (isZerofill && offset !== 0n) invalid('Mach-O zerofill section claims file bytes')
  const isFileBacked = !isZerofill && size > 0n
  let file: Range = { start: offset, end: offset }
  if (isFileBacked) {
    if (!isAligned(offset, alignment)) invalid('Mach-O section file offset is misaligned')
    file = fileRangeOf(view, offset, size, 'Mach-O section file range')
    if (!contains(segment.file, file)) invalid('Mach-O section escapes its segment file range')
    // The distance from the segment's start must be the same in both ranges. The small
    // executable's `__text` lies 0x1000 into memory and 4096 bytes into the file, which agree.
    // `holdsEntry` relies on this.
    if (memory.start - segment.memory.start !== offset - segment.file.start) {
      invalid('Mach-O section VM and file mappings diverge')
    }
  }
  // Checked for zerofill sections, too, since relocations lie elsewhere in the file, in entries of
  // 8 bytes each.
  const relocationCount = word(view, at + 60)
  if (relocationCount > 0) {
    fileRangeOf(view, BigInt(word(view, at + 56)), BigInt(relocationCount) * 8n, 'Mach-O relocation range')
  }
  return { isNamedText: isNamed(view, at, TEXT_SECTION), isFileBacked, flags, file, memory }
}

function readProgramCounter(view: DataView, at: number, size: number, cpu: Cpu): bigint {
  if (size < 16) invalid('LC_UNIXTHREAD command is truncated')
  if (word(view, at + 8) !== cpu.threadFlavor || word(view, at + 12) !== cpu.threadWords) {
    invalid('LC_UNIXTHREAD state does not match the Mach-O architecture')
  }
  // With the exact size known, the program counter lies inside the command: for arm64 it takes
  // bytes 272 to 279 of 288.
  if (size !== 16 + cpu.threadWords * 4) invalid('LC_UNIXTHREAD state size is invalid')
  return long(view, at + cpu.programCounterOffset)
}

/** A file may hold 800,000 sections, so comparing them pair by pair would never end. */
function refuseOverlap(what: string, ranges: readonly Range[]): void {
  const filled = ranges.filter(({ start, end }) => start < end)
  // Typed arrays sort by value, where a plain array would sort by text. The ends fit without
  // wrapping because `rangeOf` refuses larger ones.
  const starts = BigUint64Array.from(filled, ({ start }) => start).sort()
  const ends = BigUint64Array.from(filled, ({ end }) => end).sort()
  // Starts and ends are sorted apart. Ranges are disjoint exactly if each start, from the second
  // on, is no smaller than the end ranked one before it. For 0 to 6145 and 6144 to 8192 the second
  // start, 6144, is below the first end, 6145, so they overlap.
  for (let index = 1; index < starts.length; index++) {
    if (starts[index]! < ends[index - 1]!) invalid(`Mach-O ${what} ranges overlap`)
  }
}

/**
 * Code must also begin behind the load commands, or the commands themselves could be taken for the
 * program.
 */
function isCode(section: Section, segment: Segment, commandEnd: bigint): boolean {
  return (
    segment.isNamedText &&
    (segment.initialProtection & VM_PROT_EXECUTE) !== 0 &&
    section.isNamedText &&
    section.isFileBacked &&
    (section.flags & S_ATTR_INSTRUCTIONS) !== 0 &&
    section.file.start >= commandEnd
  )
}

/**
 * Translates the entry from the range it is given in to the other one. An address of 0x11010 is
 * 0x1010 past the segment's start, hence byte 4112 of the file, inside the 64 bytes of code at
 * 4096.
 */
function holdsEntry(segment: Segment, section: Section, { kind, value }: Entry): boolean {
  const [known, mapped] = kind === 'main' ? (['file', 'memory'] as const) : (['memory', 'file'] as const)
  // Once it lies in the section, it has a place in the other range, too: the two run in step.
  const place = segment[mapped].start + (value - segment[known].start)
  return isInside(section[known], value) && isInside(section[mapped], place)
}

const TEXT_SEGMENT = Buffer.from('__TEXT'.padEnd(16, '\0'))
const TEXT_SECTION = Buffer.from('__text'.padEnd(16, '\0'))

function isNamed(view: DataView, at: number, name: Buffer): boolean {
  return long(view, at) === name.readBigUInt64LE(0) && long(view, at + 8) === name.readBigUInt64LE(8)
}

function isAligned(place: bigint, alignment: number): boolean {
  // Keeps the lowest `alignment` bits, which must be zero: 6145 with 3 leaves 1 and is refused. An
  // alignment of 0 keeps no bits and accepts each place.
  return BigInt.asUintN(alignment, place) === 0n
}

function isInside({ start, end }: Range, place: bigint): boolean {
  return place >= start && place < end
}

function contains(outer: Range, inner: Range): boolean {
  return inner.start >= outer.start && inner.end <= outer.end
}

function rangeOf(start: bigint, size: bigint, label: string): Range {
  // BigInt addition does not wrap, so an overflow shows as an end above the maximum. An end of
  // exactly 2 ** 64 is refused as well, since it would not fit into 64 bits.
  const end = start + size
  return end > MAX_U64 ? invalid(`${label} overflows the Mach-O address space`) : { start, end }
}

function fileRangeOf(view: DataView, start: bigint, size: bigint, label: string): Range {
  const range = rangeOf(start, size, label)
  return range.end > BigInt(view.byteLength) ? invalid(`${label} exceeds the Mach-O file`) : range
}

function word(view: DataView, at: number): number {
  return view.getUint32(at, true)
}

function long(view: DataView, at: number): bigint {
  return view.getBigUint64(at, true)
}

function mismatch(what: string): never {
  const message = `runtime candidate Mach-O ${what} does not match its manifest`
  throw new RuntimeCandidateContractError('TARGET_MISMATCH', message)
}

/**
 * The return type `never` lets callers use the call as a value and lets the compiler treat what
 * follows a failed check as unreachable.
 */
function invalid(message: string): never {
  throw new RuntimeCandidateContractError('INVALID_IDENTITY', message)
}
