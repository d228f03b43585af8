/** Stores the same few contents for ever, by turns from memory and from a file. */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { storeLocalAttachment, storeLocalAttachmentFromPath } from './local-attachment-store.ts'

const [folder = ''] = process.argv.slice(2)
const source = path.join(folder, 'source')

for (let round = 0; ; round += 1) {
  const bytes = Buffer.alloc(500_000 + (round % 7) * 300_000, `${process.pid}/${round % 7}`)
  if (round % 2 === 0) {
    await storeLocalAttachment(folder, { bytes, fileName: `${round}.txt` })
  } else {
    await writeFile(source, bytes)
    await storeLocalAttachmentFromPath(folder, source)
  }
  if (round === 0) console.log('begun')
}
