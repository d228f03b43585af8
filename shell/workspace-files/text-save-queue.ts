import { assertRealPathInsideWorkspace } from './workspace-paths.ts'
import { createQueuePerFile } from './queue-per-file.ts'

/**
 * Whatever changes a file takes its turn here, in the order in which it came. Refuses a path that leaves the workspace.
 */
export type SerializeTextSave = <Result>(
  filePath: string,
  workspaceRoot: string,
  operation: () => Promise<Result>,
) => Promise<Result>

export function createTextSaveQueue(logger: Partial<Pick<Console, 'debug'>>): SerializeTextSave {
  const arrivals = createQueuePerFile()
  const changes = createQueuePerFile((error) => {
    const errorCode = errorCodeOf(error)
    logger.debug?.('[workspace-files] previous queued save already reported a failure', { errorCode })
  })

  return async function serializeTextSave(filePath, workspaceRoot, operation) {
    const realPath = await arrivals(filePath, () => assertRealPathInsideWorkspace(filePath, workspaceRoot))
    // Two paths may lead to one file.
    return changes(realPath || filePath, operation)
  }
}

/** For log records, which hold no paths. */
export function errorCodeOf(error: unknown): string {
  return (error instanceof Error && 'code' in error && String(error.code)) || 'unknown'
}
