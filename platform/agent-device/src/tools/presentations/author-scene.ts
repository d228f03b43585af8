import type { ToolCall } from '../tool.ts'
import type { Workplace } from '../workplace.ts'

/** Where a call of the tool works. */
export interface AuthorScene {
  workplace: Workplace
  call: ToolCall
  canSee: boolean
  /** For files that only this call needs. */
  folder: string
}
