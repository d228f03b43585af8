/*
 * Checks the inspection of executables by spoiling a sound one, a field at a time where that is
 * enough, and expecting the message of the very rule that was broken. Each case starts from a
 * fresh small executable, so changes do not add up between cases. A final sweep overwrites single
 * bytes in the header and command area and asks only that failures stay of the one expected kind.
 */
import { expect, test } from 'vitest'
import { inspectThinMachOExecutable } from './mach-o.ts'
import { AT, smallExecutable, words } from './mach-o.fixture.ts'

const MAX = 2n ** 64n - 1n

/**
 * Puts the older kind of entry command at byte 488. Its 288 bytes are 16 of command header and 68
 * state words of 4 bytes each, so it ends at 776, beyond the 512 where the commands used to end.
 */
function threadCommand(file: Buffer, programCounter: bigint): void {
  // The thread's state takes the place of the main command and what is free behind it.
  words(file, AT.main, [0x5, 288, 6, 68])
  file.writeBigUInt64LE(programCounter, AT.main + 272)
  // The declared command bytes must grow from 480 to 744 with the longer command, or the walk over
  // the commands would refuse it. The command count stays at four.
  words(file, 20, [AT.main + 288 - 32])
}

test('a sound executable is described', () => {
  expect(inspectThinMachOExecutable(smallExecutable(), 'arm64')).toEqual({
    arch: 'arm64',
    commandBytes: 480,
    commandCount: 4,
    codeSectionCount: 1,
    cpuSubtype: 0,
    cpuType: 0x0100000c,
    entryKind: 'main',
    entryValue: '4096',
    fileType: 2,
    segmentCount: 3,
  })
  expect(inspectThinMachOExecutable(smallExecutable('x64'), 'x64')).toMatchObject({ arch: 'x64' })
  // The address 0x11010 is 69648 in decimal and lies 16 bytes into `__text`, which covers 0x11000
  // up to 0x11040.
  const old = smallExecutable()
  threadCommand(old, 0x11010n)
  expect(inspectThinMachOExecutable(old, 'arm64')).toMatchObject({ entryKind: 'unixthread', entryValue: '69648' })
})

type Change = (file: Buffer) => unknown
/**
 * Both helpers return a change to be applied later, because the file it applies to is created anew
 * for each case.
 */
const word = (at: number, value: number) => (file: Buffer) => words(file, at, [value])
const long = (at: number, value: bigint) => (file: Buffer) => file.writeBigUInt64LE(value, at)

// Changes run from left to right, which matters where one writes over another: the thread command
// must be in place before its flavor is spoiled. Some cases need a second change to get past an
// earlier check. A text segment of 6145 file bytes reaches into the data at 6144, but its memory
// must grow as well, or the size comparison would fail first. An entry of 4160 is the first byte
// behind the 64 bytes of code at 4096.
test.each<[message: string, ...changes: Change[]]>([
  ['runtime candidate is not a thin 64-bit Mach-O executable', word(0, 0xcafebabe)],
  ['runtime candidate Mach-O architecture does not match its manifest', word(4, 7)],
  ['runtime candidate Mach-O subtype does not match its manifest', word(8, 0x80000000)],
  ['runtime candidate Mach-O file type is not MH_EXECUTE', word(12, 6)],
  ['runtime candidate Mach-O reserved header field is nonzero', word(28, 1)],
  ['runtime candidate Mach-O load-command region is invalid', word(16, 4097)],
  ['runtime candidate Mach-O load-command region is invalid', word(20, AT.fileBytes)],
  ['Mach-O load command is truncated', word(16, 5)],
  ['Mach-O load command size or alignment is invalid', word(AT.main + 4, 12)],
  ['Mach-O load commands do not consume the declared region', word(16, 3)],
  ['LC_MAIN command size is invalid', word(AT.main + 4, 32), word(20, 488)],
  ['LC_SEGMENT_64 section table does not consume its command', word(AT.text + 64, 2)],
  ['Mach-O segment virtual range overflows the Mach-O address space', long(AT.data + 24, MAX - 4095n)],
  ['Mach-O segment file range exceeds the Mach-O file', long(AT.data + 40, 6145n)],
  ['Mach-O segment file size exceeds virtual size', long(AT.data + 32, 2047n)],
  ['Mach-O segment initial protection exceeds maximum protection', word(AT.data + 60, 7)],
  ['Mach-O section segment name does not match its segment', word(AT.textSection + 28, 1)],
  ['Mach-O section alignment is invalid', word(AT.textSection + 52, 64)],
  ['Mach-O section virtual address is misaligned', word(AT.textSection + 52, 63)],
  ['Mach-O section escapes its segment virtual range', long(AT.bssSection + 40, 2049n)],
  ['Mach-O zerofill section claims file bytes', word(AT.bssSection + 48, 8)],
  ['Mach-O section file offset is misaligned', word(AT.dataSection + 48, 6145)],
  ['Mach-O section escapes its segment file range', word(AT.dataSection + 48, 6136)],
  ['Mach-O section VM and file mappings diverge', word(AT.dataSection + 48, 6152)],
  [
    'Mach-O relocation range exceeds the Mach-O file',
    word(AT.dataSection + 56, AT.fileBytes - 8),
    word(AT.dataSection + 60, 2),
  ],
  [
    'LC_UNIXTHREAD state does not match the Mach-O architecture',
    (file) => threadCommand(file, 0n),
    word(AT.main + 8, 4),
  ],
  ['Mach-O segment file ranges overlap', long(AT.text + 48, 6145n), long(AT.text + 32, 6145n)],
  ['Mach-O segment virtual ranges overlap', long(AT.pageZero + 32, 0x10001n)],
  ['Mach-O section virtual ranges overlap', long(AT.bssSection + 32, 0x20000n)],
  ['Mach-O executable must have exactly one entry command', word(AT.main, 0x2a)],
  ['Mach-O executable has no file-backed __TEXT/__text code section', word(AT.textSection + 64, 0)],
  ['Mach-O executable has no file-backed __TEXT/__text code section', word(AT.text + 60, 1)],
  ['Mach-O executable has no file-backed __TEXT/__text code section', word(AT.textSection + 12, 1)],
  ['Mach-O entry is outside file-backed executable code', long(AT.main + 8, 0n)],
  ['Mach-O entry is outside file-backed executable code', long(AT.main + 8, 4160n)],
  ['Mach-O entry is outside file-backed executable code', (file) => threadCommand(file, 4096n)],
])('%s', (message, ...changes) => {
  const file = smallExecutable()
  for (const change of changes) change(file)
  expect(() => inspectThinMachOExecutable(file, 'arm64')).toThrow(message)
})

test('what is no such file, or for no such machine, is refused', () => {
  const inspect = (bytes: Parameters<typeof inspectThinMachOExecutable>[0], arch: string) => () =>
    inspectThinMachOExecutable(bytes, arch)
  // A missing file counts as an empty one, and 31 bytes are one short of a header, so the length
  // has to be checked before a field is read.
  for (const bytes of [undefined, 'text', smallExecutable().subarray(0, 31)]) {
    expect(inspect(bytes, 'x64')).toThrow(expect.objectContaining({ code: 'INVALID_IDENTITY' }))
  }
  expect(inspect(smallExecutable(), 'x64')).toThrow(expect.objectContaining({ code: 'TARGET_MISMATCH' }))
  expect(inspect(smallExecutable(), 'riscv')).toThrow(expect.objectContaining({ code: 'UNSUPPORTED_TARGET' }))
})

test('no change of a byte leads to any other failure', () => {
  const sound = smallExecutable()
  // Success is allowed, since some bytes, such as the last eight of the main command, are not
  // examined. What must not escape is another error, for instance the RangeError of a DataView
  // read beyond its end.
  for (let at = 0; at < AT.rest; at++) {
    for (const value of [0, 1, 0x7f, 0xff]) {
      // `Buffer.from` copies the bytes of a buffer, so the sound one stays unchanged for the next
      // attempt.
      const file = Buffer.from(sound)
      file[at] = value
      try {
        inspectThinMachOExecutable(file, 'arm64')
      } catch (error) {
        expect(error).toMatchObject({ name: 'RuntimeCandidateContractError' })
      }
    }
  }
})
