import { mkdirSync, rmSync } from 'node:fs'
import { hasSharedMemory, SHARED_MEMORY } from './shared-memory.ts'

/** Short, since addresses of sockets are. */
const FOLDER = `${SHARED_MEMORY}/units-${process.pid}`

/** Unit tests commit thousands of transactions, and would wait for the disk each time. */
export function quickDisk(): { TMPDIR?: string } {
  return hasSharedMemory() ? { TMPDIR: FOLDER } : {}
}

export function setup(): void {
  if (hasSharedMemory()) mkdirSync(FOLDER)
}

export function teardown(): void {
  rmSync(FOLDER, { recursive: true, force: true })
}
