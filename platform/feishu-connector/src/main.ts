/*
 * Serves requests that arrive as lines on standard input and answers on standard output, one JSON
 * object a line. Each answer carries its request's id, because requests run side by side and may
 * finish in another order. `act` passes the work to the accounts, the registration or a client
 * made for one check. Events from connections and registration go out through the same `write`.
 */
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'
import { type Answer, type Event, parseRequest, type Refused, type Request } from '../protocol.ts'
import { createAnswers } from './answers.ts'
import { logCodes } from './codes-only.ts'
import { createFeishuAccounts } from './feishu-accounts.ts'
import { askForBot, createFeishuClient, ServiceFailure } from './feishu-client.ts'
import { fetchFile } from './files.ts'
import { prepareHttp } from './http.ts'
import { createRegistration } from './registration.ts'

// Node would print all of an error, with the secrets that may be in it.
process.on('uncaughtException', ({ name, stack }) => {
  console.error([name, ...(stack ?? '').split('\n').filter((line) => line.startsWith('    at '))].join('\n'))
  process.exit(1)
})

const { values } = parseArgs({ options: { service: { type: 'string' } } })
prepareHttp(values.service)

const accounts = createFeishuAccounts(tell)
const registration = createRegistration(tell)
const sendAnswer = createAnswers()

// Not awaited, so a long download doesn't hold up the lines behind it.
for await (const line of createInterface({ input: process.stdin })) void answer(line)
// Whoever has started this program is gone.
process.exit()

async function answer(line: string): Promise<void> {
  // Outside the try, since the catch needs the request's id and kind.
  const request = parseRequest(line)
  try {
    write({ id: request.id, ...(await act(request)) })
  } catch (error) {
    logCodes(request.do, [error])
    // Failures of other kinds, such as a full disk, count as unreachable.
    const code: Refused['code'] = error instanceof ServiceFailure ? error.code : 'unreachable'
    write({ id: request.id, code })
    if (code === 'refused' && 'account' in request) accounts.doubt(request.account)
  }
}

async function act(request: Request): Promise<Answer> {
  switch (request.do) {
    case 'check': {
      const { name } = await askForBot(createFeishuClient(request.app))
      return { name }
    }
    case 'connect':
      // Returns without waiting for the connection, so the empty answer doesn't mean that it is
      // up.
      accounts.connect(request.account, request.app)
      return {}
    case 'disconnect':
      accounts.disconnect(request.account)
      return {}
    case 'send':
      await sendAnswer(accounts.clientOf(request.account), request)
      return {}
    case 'fetch': {
      const { account, message, file, into } = request
      return { mediaType: await fetchFile(accounts.clientOf(account), message, file, into) }
    }
    case 'register':
      return registration.begin()
    case 'stop-registering':
      registration.stop()
      return {}
    case 'confirm':
      accounts.confirm(request.event)
      return {}
  }
}

function tell(event: Event): void {
  write(event)
}

function write(line: object): void {
  // JSON escapes line breaks within strings, so one message always stays one line.
  process.stdout.write(`${JSON.stringify(line)}\n`)
}
