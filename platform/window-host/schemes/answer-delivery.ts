import { createHash, randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import type { DevtoolsSession } from '../devtools/session.ts'
import { PAGE_ORIGIN } from '../page-origin.ts'
import type { BodyServer } from './body-server.ts'
import { downloadHeaders, readDownloadMark } from './download-links.ts'
import { sizedHeaders, type EngineAnswer } from './engine-answers.ts'

export type PausedRequest = Protocol.Fetch.RequestPausedEvent

/**
 * Gives an answer to the engine: over the pipe, or with a server at hand over a connection of its own. In that case the
 * engine pauses the request once more, for `completeAnswer`.
 */
export async function deliverAnswer(
  session: DevtoolsSession,
  { requestId, request, resourceType }: PausedRequest,
  answer: EngineAnswer,
  server: BodyServer | null,
): Promise<void> {
  const sized = { ...answer, headers: sizedHeaders(answer) }
  if (!server || !goesApart(answer, resourceType)) return fulfil(session, requestId, sized)
  const isKept = resourceType === 'Script' && isLasting(request.url, answer)
  const url = server.offer(isKept ? digestOf(sized) : randomUUID(), { ...sized, isKept })
  await session.send('Fetch.continueRequest', { requestId, url, interceptResponse: true })
}

export function isAnswered({ responseErrorReason, responseStatusCode }: PausedRequest): boolean {
  return responseErrorReason !== undefined || responseStatusCode !== undefined
}

/** For a request whose answer has come from a server, or has failed to. */
export async function completeAnswer(
  session: DevtoolsSession,
  paused: PausedRequest,
  server: BodyServer | null,
): Promise<void> {
  const { requestId, request, responseErrorReason, responseStatusCode: status = 0 } = paused
  const offered = server?.take(request.url)
  if (offered && responseErrorReason) return fulfil(session, requestId, offered)
  if (responseErrorReason) throw new Error(`The engine could not ask for it: ${responseErrorReason}`)

  // With other headers it would count as new.
  if (offered?.isKept) return void (await session.send('Fetch.continueResponse', { requestId }))

  const fileName = readDownloadMark(request.urlFragment)
  let responseHeaders = paused.responseHeaders ?? []
  if (offered) responseHeaders = offered.headers
  else if (fileName !== null && !isRedirect(status)) {
    responseHeaders = downloadHeaders({ status, headers: responseHeaders }, fileName)
  }
  await session.send('Fetch.continueResponse', { requestId, responseCode: status, responseHeaders })
}

/** From here on a connection of its own is faster than the pipe, and more so the larger the body. */
const LARGE_BODY_BYTES = 128 * 1024

/**
 * Players leave connections unread while they pause. And what comes from a server on this machine may in turn reach
 * others here, so no document that can run scripts does.
 */
function goesApart({ headers, body }: EngineAnswer, resourceType: Protocol.Network.ResourceType): boolean {
  if (body.length < LARGE_BODY_BYTES || resourceType === 'Media') return false
  return resourceType !== 'Document' || headers.some(({ value }) => value === 'application/pdf')
}

/**
 * Only beside a script that it keeps does the engine keep the compiled code, which saves a start some 30 ms. Never the
 * user's own files: those would outlast their removal.
 */
function isLasting(engineUrl: string, { headers }: EngineAnswer): boolean {
  const neverChanges = headers.some(({ name, value }) => name === 'cache-control' && value.includes('immutable'))
  return neverChanges && engineUrl.startsWith(`${PAGE_ORIGIN}/`)
}

async function fulfil(session: DevtoolsSession, requestId: string, answer: EngineAnswer): Promise<void> {
  await session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responseHeaders: answer.headers,
    body: answer.body.toString('base64'),
  })
}

function digestOf({ status, headers, body }: EngineAnswer): string {
  return createHash('sha256')
    .update(JSON.stringify([status, headers]))
    .update(body)
    .digest('hex')
}

function isRedirect(status: number): boolean {
  return status >= 300 && status < 400
}
