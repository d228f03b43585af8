import { codeOf, statusOf } from '../shell/diagnostics/thrown-values.ts'
import { fileText, type FileTextName } from './file-texts.ts'

/** Something is wrong with a list of files or with an open file. The message is for the user, in their language. */
export class FileQueryFailure extends Error {
  override readonly name = 'FileQueryFailure'
  readonly code: string | undefined

  constructor(text: FileTextName, code?: string) {
    super(fileText(text))
    this.code = code
  }
}

/** Whether the user may no longer see the file, or nobody can. */
export function isFileAccessRevoked(error: unknown): boolean {
  return REVOKED_STATUSES.includes(statusOf(error)) || REVOKED_CODES.includes(codeOf(error))
}

/** Whether the file or the list has moved on to another version. */
export function isFileChanged(error: unknown): boolean {
  return CHANGED_CODES.includes(codeOf(error))
}

/** The delay before the next try: twice the last one. */
export function longerDelay(last: number | undefined, first: number, longest: number): number {
  return last === undefined ? first : Math.min(last * 2, longest)
}

const REVOKED_STATUSES: readonly unknown[] = [401, 403, 404]
const REVOKED_CODES: readonly unknown[] = ['denied', 'file_query_denied', 'permission_denied', 'file_query_not_found']
const CHANGED_CODES: readonly unknown[] = ['changed', 'file_query_changed']
