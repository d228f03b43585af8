/*
 * Hashes the AssemblyScript version and the bytes of the modules' sources into one digest, which a
 * test compares with the one committed beside the modules.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

export const ASSEMBLY_SCRIPT = '0.28.20'

/** Of all that the committed modules are made of. */
export function sourceDigest(): string {
  const hash = createHash('sha256').update(ASSEMBLY_SCRIPT)
  const own = ['raster/compositor.as', 'text/traps.wat', 'text/exit-trap.wat'].map((file) =>
    path.join(import.meta.dirname, file),
  )
  // The order counts: the same files in another order give another digest.
  for (const file of [...own, fileURLToPath(import.meta.resolve('harfbuzzjs/dist/harfbuzz.wasm'))]) {
    hash.update(readFileSync(file))
  }
  return hash.digest('hex')
}
