import type { IncomingHttpHeaders } from 'node:http'
import { isDiskFull } from '@quillstead/desktop-host-storage/damaged-files'
import type { FastifyError, FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { preferredLanguage, REFUSALS, type Language, type RefusalCode } from './texts.ts'

/** Callers test `status` for exactly this number, whatever the answer is about. */
const ACCEPTED = 200

/** What every JSON answer is wrapped in. */
export function accepted<Data>(data: Data, message = 'OK') {
  return { status: ACCEPTED, success: true, message, data }
}

/** Thrown by whoever can't do what was asked; the caller gets the code, and the user its text. */
export class Refusal extends Error {
  override readonly name = 'Refusal'
  readonly code: RefusalCode

  constructor(code: RefusalCode) {
    super(code)
    this.code = code
  }
}

/** For what the product's own cloud can do and a single computer can't. */
export function notAvailableHere(): Refusal {
  return new Refusal('not_available_here')
}

/** As much of a request as tells which language its user reads. */
export interface Asked {
  headers: IncomingHttpHeaders
}

export function languageOf({ headers }: Asked): Language {
  return preferredLanguage(headers['accept-language'])
}

/** For the header that names a file to save. */
export function encodeFileName(name: string): string {
  return encodeURIComponent(name.toWellFormed()).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)
}

export function answerFailures(app: FastifyInstance, log: Pick<Console, 'error'>): void {
  app.setNotFoundHandler((request, reply) => sendRefusal('not_found', request, reply))
  app.setErrorHandler<Refusal | FastifyError>((error, request, reply) => {
    const code = refusalBehind(error)
    if (code === 'fault') log.error('[cloud] a request has failed', describeFault(error, request, reply))
    return sendRefusal(code, request, reply)
  })
}

function sendRefusal(code: RefusalCode, request: Asked, reply: FastifyReply): FastifyReply {
  const { status, text } = REFUSALS[code]
  const message = text[languageOf(request)]
  const detail = { code, message, retryable: status >= 500 }
  return reply.code(status).send({ status, success: false, code, message, detail })
}

function refusalBehind(error: Refusal | FastifyError): RefusalCode {
  if (error instanceof Refusal) return error.code
  if (isDiskFull(error)) return 'disk_full'
  if (error.statusCode === 413) return 'request_too_large'
  return error.statusCode && error.statusCode < 500 ? 'incomplete_request' : 'fault'
}

/** Neither address nor body, and no message either: it may quote what was sent. */
function describeFault(error: Error, request: FastifyRequest, reply: FastifyReply) {
  return {
    method: request.method,
    route: request.routeOptions.url,
    afterMs: Math.round(reply.elapsedTime),
    code: 'code' in error ? error.code : error.name,
    at: error.stack
      ?.split('\n')
      .filter((line) => line.startsWith('    at '))
      .slice(0, 5),
  }
}
