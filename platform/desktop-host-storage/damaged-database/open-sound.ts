import { isDamage, isEmptied, isReplacementDue, isSuspected } from '../damaged-files.ts'

export interface Opening<Opened> {
  file: string
  /** There is always one beside the database. */
  neighbour: string
  /** Fails when it meets damage. */
  open(): Opened
}

/** Opens a database like `openRecovered`, but for damaged ones: then it answers null, and that has to be loaded first. */
export function openSound<Opened extends object>({ file, neighbour, open }: Opening<Opened>): Opened | null {
  if (isReplacementDue(file) || isSuspected(file) || isEmptied(file, neighbour)) return null
  try {
    return open()
  } catch (error) {
    if (isDamage(error)) return null
    throw error
  }
}
