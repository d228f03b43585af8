/** Where things stand in the small executable, for tests that change them. */
export const AT = {
  pageZero: 32,
  text: 104,
  /** Of `__text`, in the text segment. */
  textSection: 176,
  /** Of `__bss`, in the data segment. */
  bssSection: 408,
  data: 256,
  dataSection: 328,
  main: 488,
  /** Free for another command. */
  rest: 512,
  fileBytes: 8192,
} as const

const NAMED = { arm64: [0x0100000c, 0], x64: [0x01000007, 3] } as const

/**
 * A sound executable: a page of nothing, code, and data with a part that takes no room in the file. Its program begins
 * at byte 4096.
 */
export function smallExecutable(arch: keyof typeof NAMED = 'arm64'): Buffer {
  const file = Buffer.alloc(AT.fileBytes)
  const [cpu, subtype] = NAMED[arch]
  words(file, 0, [0xfeedfacf, cpu, subtype, 2, 4, AT.rest - 32, 0, 0])
  segment(file, AT.pageZero, '__PAGEZERO', { address: 0, memory: 0x10000, protection: 0, sections: 0 })
  segment(file, AT.text, '__TEXT', { address: 0x10000, memory: 6144, size: 6144, protection: 5, sections: 1 })
  const code = { address: 0x11000, size: 64, offset: 4096, align: 4, flags: 0x80000400 }
  section(file, AT.textSection, '__text', '__TEXT', code)
  const data = { address: 0x20000, memory: 4096, offset: 6144, size: 2048, protection: 3, sections: 2 }
  segment(file, AT.data, '__DATA', data)
  section(file, AT.dataSection, '__data', '__DATA', { address: 0x20000, size: 8, offset: 6144, align: 3, flags: 0 })
  section(file, AT.bssSection, '__bss', '__DATA', { address: 0x20800, size: 8, align: 3, flags: 1 })
  words(file, AT.main, [0x80000028, 24, 4096, 0, 0, 0])
  return file
}

export function words(file: Buffer, at: number, values: readonly number[]): void {
  for (const [index, value] of values.entries()) file.writeUInt32LE(value, at + index * 4)
}

export function segment(
  file: Buffer,
  at: number,
  name: string,
  part: { address: number; memory: number; offset?: number; size?: number; protection: number; sections: number },
): void {
  words(file, at, [0x19, 72 + part.sections * 80])
  file.write(name, at + 8)
  for (const [index, value] of [part.address, part.memory, part.offset ?? 0, part.size ?? 0].entries()) {
    file.writeBigUInt64LE(BigInt(value), at + 24 + index * 8)
  }
  words(file, at + 56, [part.protection, part.protection, part.sections, 0])
}

export function section(
  file: Buffer,
  at: number,
  name: string,
  segmentName: string,
  part: { address: number; size: number; offset?: number; align: number; flags: number },
): void {
  file.write(name, at)
  file.write(segmentName, at + 16)
  file.writeBigUInt64LE(BigInt(part.address), at + 32)
  file.writeBigUInt64LE(BigInt(part.size), at + 40)
  words(file, at + 48, [part.offset ?? 0, part.align, 0, 0, part.flags])
}
