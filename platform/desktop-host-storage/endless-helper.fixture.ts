import { spawn } from 'node:child_process'
import { writeSync } from 'node:fs'
import { helperArguments, watchOverProcess } from './helper-process.ts'

// Without a sub-command it starts itself with one, and is killed at once.
if (process.argv[2] === undefined) {
  const helper = spawn(process.execPath, helperArguments(import.meta.filename, 'work', 64), {
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  writeSync(1, String(helper.pid))
  process.kill(process.pid, 'SIGKILL')
}
watchOverProcess({ ms: 600_000, bytes: 2 ** 40 })
setInterval(() => {}, 1000)
