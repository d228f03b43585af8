/** Replaces a file for ever, each time with a text that begins with the digest of the rest. */
import { createHash } from 'node:crypto'
import { replaceFile } from './durable-files.ts'

const [filePath = ''] = process.argv.slice(2)

for (let version = 0; ; version += 1) {
  const body = `${version} `.repeat(50_000 + (version % 7) * 10_000)
  await replaceFile(filePath, `${createHash('sha256').update(body).digest('hex')}\n${body}`)
  if (version === 0) console.log('begun')
}
