import { type ChildProcess, spawn } from 'node:child_process'

/**
 * Has the system's shell do something once a process has ended, with `args` as the script's own. The quit ends a
 * process without a last word, so whatever comes after it is started first.
 *
 * A quit takes a minute at most; for a process that is still there after two, nothing is done.
 */
export function doAfterTheEnd(processId: number, script: string, args: string[], env: NodeJS.ProcessEnv): ChildProcess {
  const child = spawn('/bin/sh', ['-c', WAIT + script, 'after-the-end', String(processId), ...args], {
    cwd: '/',
    detached: true,
    env,
    stdio: 'ignore',
  })
  child.unref()
  return child
}

const WAIT = `
  process=$1
  shift
  tries=0
  while kill -0 "$process" 2>/dev/null; do
    tries=$((tries + 1))
    [ "$tries" -gt 600 ] && exit 1
    sleep 0.2
  done
`
