import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'

/** How a save has to name the version of a file that it replaces. */
export async function versionOf(filePath: string) {
  const { dev, ino } = await stat(filePath, { bigint: true })
  return { expected_file_identity: `${dev}:${ino}`, expected_content_sha256: sha256(await readFile(filePath)) }
}

export function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}
