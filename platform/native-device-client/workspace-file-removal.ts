import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import type {
  WorkspaceFileRemovalAnswer,
  WorkspaceFileRemovalRequest,
} from '@quillstead/agent-device/wire/workspace-file-removal'

/**
 * Has the device remove one version of a file and keep its content. The request goes to the program's input, the answer
 * comes as JSON from its output. Answers null when the program is missing or says anything else. One that takes too
 * long is ended: it moves the file in one step, so the file is there or kept.
 */
export async function invokeNativeWorkspaceFileRemoval(
  executable: string,
  request: WorkspaceFileRemovalRequest,
  { timeoutMs = 30_000 }: { timeoutMs?: number } = {},
): Promise<WorkspaceFileRemovalAnswer | null> {
  if (!existsSync(executable)) return null
  // Whatever "node" the system finds may be another one.
  const args = [executable, 'workspace-file-removal']
  return parseAnswer(await runWithInput(process.execPath, args, JSON.stringify(request), timeoutMs))
}

const ANSWER_LIMIT_BYTES = 64 * 1024

function runWithInput(executable: string, args: string[], input: string, timeout: number): Promise<string> {
  const options = { maxBuffer: ANSWER_LIMIT_BYTES, timeout, killSignal: 'SIGKILL', windowsHide: true } as const
  return new Promise((resolve, reject) => {
    const child = execFile(executable, args, options, (error, stdout) => {
      if (!error) resolve(stdout)
      else reject(new Error('The device could not remove the file', { cause: error }))
    })
    // A program that ends early closes its input; its exit code tells more than that.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}

function parseAnswer(output: string): WorkspaceFileRemovalAnswer | null {
  const answer = parseRecord(output)
  const { status, code, recovery_path } = answer
  if ((status === 'removed' || status === 'recovery_required') && typeof recovery_path === 'string') {
    return { status, recovery_path }
  }
  if (status === 'rejected' && (code === 'WORKSPACE_FILE_CHANGED' || code === 'WORKSPACE_FILE_BUSY')) {
    return { status, code }
  }
  return null
}

function parseRecord(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? { ...value } : {}
  } catch {
    return {}
  }
}
