import type { DevtoolsSession } from '../devtools/session.ts'

/** What scripts and files of the page have failed at so far, each once. The engine tells it all anew when it is asked. */
export async function readPageFaults(session: DevtoolsSession): Promise<string[]> {
  const faults: string[] = []
  const offs = [
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url, lineNumber } }) => {
      const what = exception?.description?.split('\n')[0] ?? text
      faults.push(`${what}${url ? ` (${url}, line ${lineNumber + 1})` : ''}`)
    }),
    session.on('Runtime.consoleAPICalled', ({ type, args }) => {
      if (type === 'error') faults.push(args.map(({ value, description }) => value ?? description).join(' '))
    }),
    session.on('Log.entryAdded', ({ entry: { level, text, url } }) => {
      if (level === 'error') faults.push(url && !text.includes(url) ? `${text} (${url})` : text)
    }),
  ]
  try {
    for (const domain of ['Runtime', 'Log'] as const) {
      await session.send(`${domain}.enable`)
      await session.send(`${domain}.disable`)
    }
  } finally {
    for (const off of offs) off()
  }
  return [...new Set(faults)]
}
