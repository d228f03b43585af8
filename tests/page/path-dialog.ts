import { chmod, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { vi } from 'vitest'

/**
 * Stands in for the system's own dialog for folders and for places to save something, which no script can reach. What
 * it is told to choose is the answer to all questions from then on. The folder is one of the test's own.
 */
export async function answerPathDialogs(folder: string): Promise<(chosen: string) => Promise<void>> {
  const answer = path.join(folder, 'chosen-path')
  const program = path.join(folder, 'zenity')
  await writeFile(program, `#!/bin/sh\nexec cat '${answer}'\n`)
  await chmod(program, 0o755)
  vi.stubEnv('PATH', `${folder}${path.delimiter}${process.env.PATH}`)
  return (chosen) => writeFile(answer, chosen)
}
