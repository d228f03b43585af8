import { codeOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { normalizeUiError } from '../../shell/diagnostics/ui-error.ts'
import { artifactFailureText } from '../model/artifact-failure.ts'

/** The file has changed since it was read, so the save left it alone. The text is still in the editor. */
export class QuillsteadArtifactSaveConflictError extends Error {
  override readonly name = 'QuillsteadArtifactSaveConflictError'
  /** What the file is now, where that is known. */
  readonly latest: unknown

  constructor(message: string, { cause, latest }: { cause?: unknown; latest?: unknown } = {}) {
    super(message, { cause })
    this.latest = latest
  }
}

/** What follows from a save that failed: the user decides, it is tried again, or it is over. */
export interface SaveFailureDisposition {
  disposition: 'conflict' | 'retry' | 'stop'
  /** For the user. */
  message: string
  code?: string
}

export function classifySaveFailure(error: unknown): SaveFailureDisposition {
  if (error instanceof QuillsteadArtifactSaveConflictError) {
    return { disposition: 'conflict', message: error.message, code: 'artifact_save_conflict' }
  }
  const [, fault = ''] = /^(E[A-Z]+)\b/.exec(String(codeOf(error) ?? '') || messageOf(error)) ?? []
  // There may be room again soon.
  if (DISK_FULL.has(fault)) return { disposition: 'retry', message: artifactFailureText('diskFull'), code: fault }
  if (NOT_WRITABLE.has(fault)) return { disposition: 'stop', message: artifactFailureText('notWritable'), code: fault }
  const { kind, message, code, retryable } = normalizeUiError(error, {
    actionLabel: '保存文件',
    fallbackMessage: artifactFailureText('saveFailed'),
    presentation: 'inline',
  })
  const isConflict = kind === 'conflict' || kind === 'not_found' || CONFLICT_CODES.has(code ?? codeOf(error))
  return { disposition: isConflict ? 'conflict' : retryable ? 'retry' : 'stop', message, code }
}

/** What the system says of a local file. */
const DISK_FULL: ReadonlySet<string> = new Set(['ENOSPC', 'EDQUOT'])
const NOT_WRITABLE: ReadonlySet<string> = new Set(['EACCES', 'EPERM', 'EROFS'])
const CONFLICT_CODES: ReadonlySet<unknown> = new Set([
  'resource_revision_conflict',
  'resource_file_unavailable',
  'resource_node_not_found',
  // Another program has written a local file.
  'WORKSPACE_FILE_CONFLICT',
])
