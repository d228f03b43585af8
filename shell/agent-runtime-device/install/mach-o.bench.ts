/*
 * Builds a valid arm64 executable with as many sections as the 64 MiB limit on load commands
 * leaves room for, then measures its inspection beside a SHA-256 of the same bytes. The small
 * executable supplies the header and the first commands, and later steps move what would collide
 * with the grown command region. The buffer is built once, outside the measured function.
 */
import { createHash } from 'node:crypto'
import type { Measure } from '../../../scripts/bench/harness.ts'
import { inspectThinMachOExecutable } from './mach-o.ts'
import { AT, section, segment, smallExecutable, words } from './mach-o.fixture.ts'

/** Nobody builds such a file by accident, but it must not stop the application either. */
export default async function (measure: Measure) {
  const count = Math.floor((64 * 1024 * 1024 - AT.rest - 72) / 80)
  const file = Buffer.alloc(AT.rest + 72 + count * 80 + 8192)
  smallExecutable().copy(file)
  const end = AT.rest + 72 + count * 80
  // The code moves behind the load commands, into the file's last page.
  const size = end + 4096
  segment(file, AT.text, '__TEXT', { address: 0x10000, memory: size, size, protection: 5, sections: 1 })
  const code = { address: 0x10000 + end, size: 64, offset: end, align: 0, flags: 0x400 }
  section(file, AT.textSection, '__text', '__TEXT', code)
  // The text segment now runs from byte 0 past the commands, so the data segment gives up its file
  // bytes and moves to 4 GiB. Otherwise both its ranges would overlap the text.
  segment(file, AT.data, '__DATA', { address: 2 ** 32, memory: 0, protection: 3, sections: 2 })
  for (const at of [AT.dataSection, AT.bssSection]) {
    section(file, at, '__bss', '__DATA', { address: 2 ** 32, size: 0, align: 0, flags: 1 })
  }
  file.writeBigUInt64LE(BigInt(end), AT.main + 8)
  segment(file, AT.rest, '__MANY', { address: 2 ** 33, memory: count * 8, protection: 3, sections: count })
  for (let index = 0; index < count; index++) {
    const address = 2 ** 33 + index * 8
    section(file, AT.rest + 72 + index * 80, '__bss', '__MANY', { address, size: 8, align: 3, flags: 1 })
  }
  words(file, 16, [5, end - 32])

  await measure({
    name: `An executable with ${count} sections`,
    rounds: 5,
    run: () => void inspectThinMachOExecutable(file, 'arm64'),
    peer: { name: 'its SHA-256', run: () => void createHash('sha256').update(file).digest() },
    limit: { ratio: 20 },
  })
}
