import { spawn } from 'node:child_process'
import { once } from 'node:events'

/** Gives windows of this display the keyboard. Answers false on a machine without openbox. */
export async function startWindowManager(env: NodeJS.ProcessEnv, atEnd: (close: () => void) => void): Promise<boolean> {
  const manager = spawn('openbox', { env, stdio: 'ignore' })
  atEnd(() => void manager.kill())
  return once(manager, 'spawn').then(
    () => true,
    () => false,
  )
}
