import type { Protocol } from 'devtools-protocol'
import type { DevtoolsSession } from '../devtools/session.ts'

/**
 * What a page prints, what it failed to catch, and what the engine has to say about it. The levels are error, warning,
 * info and debug.
 */
export function forwardConsole(
  session: DevtoolsSession,
  tell: (level: string, text: string) => void,
  complain: (error: unknown) => void,
): void {
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    tell(LEVELS[type] ?? 'info', args.map(describe).join(' '))
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) => {
    tell('error', exception?.description ? `${text} ${exception.description}` : text)
  })
  session.on('Log.entryAdded', ({ entry }) => tell(LEVELS[entry.level] ?? 'info', entry.text))
  session.send('Log.enable').catch(complain)
}

const LEVELS: Record<string, string> = {
  error: 'error',
  assert: 'error',
  warning: 'warning',
  debug: 'debug',
  verbose: 'debug',
  trace: 'debug',
}

function describe({ type, value, unserializableValue, description }: Protocol.Runtime.RemoteObject): string {
  return type === 'string' ? String(value) : (unserializableValue ?? description ?? String(value))
}
