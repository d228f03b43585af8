import { rmSync, writeFileSync } from 'node:fs'

/** Room for the last words of runs. On a disk that is full, nothing else could tell the user why they have ended. */
export interface DiskReserve {
  /** Takes the room, as far as there is any. */
  keep(): void
  /** Gives it free. Answers whether there was any. */
  release(): boolean
}

const BYTES = 2 * 1024 * 1024

export function createDiskReserve(file: string): DiskReserve {
  let isKept = false

  function release(): boolean {
    const wasKept = isKept
    isKept = false
    rmSync(file, { force: true })
    return wasKept
  }

  return {
    keep() {
      if (isKept) return
      try {
        writeFileSync(file, Buffer.alloc(BYTES, 1))
        isKept = true
      } catch {
        // What was written of it would only be missing elsewhere.
        release()
      }
    },
    release,
  }
}
