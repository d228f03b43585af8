import { createHash } from 'node:crypto'
import type { BigIntStats } from 'node:fs'

/**
 * The version of a file as references to files carry it: another one after every write, and after every change of the
 * file's name or place. Nothing is read for it.
 */
export function fileRevision({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return createHash('sha256').update([dev, ino, size, mtimeNs, ctimeNs].join(':')).digest('hex')
}

/** Whether nobody has written to a file that was moved between two looks at it. */
export function hasSameContent(before: BigIntStats, after: BigIntStats): boolean {
  return (['dev', 'ino', 'size', 'mtimeNs'] as const).every((field) => before[field] === after[field])
}
