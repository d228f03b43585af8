import { existsSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/**
 * Room for the last words of runs. On a disk that is full, nothing else could tell the user why they have ended. It stays
 * there between runs, so that a device also starts on such a disk.
 */
export interface DiskReserve {
  /** Takes the room, as far as there is any. */
  keep(): void
  /** Gives it free. Answers whether there was any. */
  release(): boolean
}

const BYTES = 2 * 1024 * 1024

export function createDiskReserve(stateFolder: string): DiskReserve {
  const file = path.join(stateFolder, 'room-for-last-words')
  let isKept = false

  function release(): boolean {
    isKept = false
    const wasThere = existsSync(file)
    rmSync(file, { force: true })
    return wasThere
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
