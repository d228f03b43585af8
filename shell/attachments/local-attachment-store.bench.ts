/*
 * Measures the attachment store on a temporary folder: first how long one large file takes and how
 * long it blocks the event loop, then how long a list of many small attachments takes. Shell
 * commands doing comparable work serve as peers for the two durations. The steps build on each
 * other, since the large file's store is emptied before the small ones fill it.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtemp, open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { promisify } from 'node:util'
import type { Measure } from '../../scripts/bench/harness.ts'
import {
  getLocalAttachmentRoot,
  listLocalAttachments,
  storeLocalAttachment,
  storeLocalAttachmentFromPath,
} from './local-attachment-store.ts'

const LARGE_MIB = 512
const STORED = 5000

export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  const source = path.join(folder, 'source')
  await fill(source)
  const delay = monitorEventLoopDelay({ resolution: 1 })
  const storeLarge = async () => {
    // Without this, later rounds would update an existing attachment instead of storing a new one.
    await rm(getLocalAttachmentRoot(folder), { recursive: true, force: true })
    delay.enable()
    await storeLocalAttachmentFromPath(folder, source)
    delay.disable()
  }

  await measure({
    name: `File of ${LARGE_MIB} MiB attached`,
    rounds: 5,
    run: storeLarge,
    peer: {
      name: 'cp and sha256sum',
      run: () => shell('rm -f copy && cp source copy && sha256sum copy', folder),
    },
    limit: { ratio: 1 },
  })
  await measure({
    name: 'Longest standstill of the shell meanwhile',
    rounds: 3,
    async run() {
      // Forgets the delays recorded by the previous measure and by earlier rounds.
      delay.reset()
      await storeLarge()
      // The histogram counts nanoseconds: 12,000,000 becomes 12 milliseconds.
      return delay.max / 1e6
    },
    limit: { longest: 50 },
  })

  await rm(getLocalAttachmentRoot(folder), { recursive: true })
  for (let index = 0; index < STORED; index += 1) {
    // Each index gives other bytes; equal ones would share a single folder.
    await storeLocalAttachment(folder, { bytes: Buffer.from(`${index}`), fileName: `${index}.png` })
  }
  await measure({
    name: `${STORED} attachments listed`,
    run: async () => void (await listLocalAttachments(folder)),
    peer: { name: 'cat', run: () => shell('cat attachments/*/meta.json > /dev/null', folder) },
    limit: { ratio: 1 },
  })
  await rm(folder, { recursive: true })
}

async function fill(filePath: string): Promise<void> {
  // One random block, written 512 times, gives the size without holding it all in memory.
  const mebibyte = randomBytes(1024 * 1024)
  const file = await open(filePath, 'w')
  for (let written = 0; written < LARGE_MIB; written += 1) await file.write(mebibyte)
  await file.close()
}

async function shell(script: string, folder: string): Promise<void> {
  await promisify(execFile)('sh', ['-c', script], { cwd: folder })
}
