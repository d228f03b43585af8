/*
 * Runs the cloud's service for tests without opening a port: requests are injected into the app,
 * mails and log entries are collected in arrays, and time stands still until a test moves it. The
 * helpers for signing in take the running service and read the code from its last mail, so they
 * request a code before they read it. Folders and services are cleaned up when the test ends.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import type { Mail } from './accounts/mail-codes.ts'
import { createPasswords } from './accounts/passwords.ts'
import { startService, type Service, type ServiceOptions } from './service.ts'

/**
 * The one origin that the service admits here, and the one that ask sends unless told otherwise.
 */
export const PAGE = 'https://page.test'

export interface TestService extends Service {
  mails: Mail[]
  /** The code in the last mail. */
  code(): string
  /** Milliseconds; tests put it forward. */
  clock: { now: number }
  /**
   * One entry for each call of log.error, holding all its arguments.
   */
  logged: unknown[][]
  ask(route: string, question?: Question): Promise<Answer>
}

export interface Question {
  body?: object
  token?: string
  /** Undefined takes away what the page would send. */
  headers?: Record<string, string | undefined>
}

export interface Answer {
  status: number
  headers: Record<string, unknown>
  json: AnswerBody
}

/** As far as tests take it apart. */
interface AnswerBody {
  /**
   * The shapes of several answers in one type, so that tests needn't narrow it. Nothing checks at
   * run time that a field is there.
   */
  data: SignedIn & SignedIn['token'] & { status: string; notice: string }
}

/** What a page gets when it signs somebody in. */
export interface SignedIn {
  token: Record<'access_token' | 'refresh_token' | 'login_session_id', string>
  user: Record<'id' | 'email' | 'username', string> & { has_password: boolean }
}

export function temporaryFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'quillstead-cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** The service without its listener. */
export async function startTestService(
  dir = temporaryFolder(),
  shareOrigin?: string,
  options?: Pick<ServiceOptions, 'lookUp' | 'channelHome' | 'templateHome' | 'resourcesRoot' | 'paused'>,
): Promise<TestService> {
  const mails: Mail[] = []
  const logged: unknown[][] = []
  const clock = { now: Date.UTC(2030, 0, 1) }
  // The given options follow the defaults and win over them. The log comes last, so failures end
  // up in the array in any case.
  const service = await startService({
    dir,
    pageOrigins: [PAGE],
    version: '1.2.3',
    shareOrigin,
    deliver: (mail) => void mails.push(mail),
    // Read anew at each call: adding 60_000 to clock.now puts the running service a minute ahead.
    now: () => clock.now,
    passwords: createPasswords(undefined, { N: 2, r: 1, p: 1 }),
    ...options,
    log: { error: (...words) => void logged.push(words) },
  })
  // Vitest runs these hooks in reverse order, so the service closes before a folder made by the
  // default above is removed.
  onTestFinished(service.close)

  return {
    ...service,
    mails,
    logged,
    clock,
    // Throws if no mail has been sent yet.
    code: () => mails.at(-1)!.code,
    async ask(route, { body, token, headers = {} } = {}) {
      // "POST /v1/auth/email/login" becomes the method POST and the address
      // /api/v1/auth/email/login.
      const [method, url] = route.split(' ') as ['GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE', string]
      // As the page's client sends them.
      const sent = {
        host: '127.0.0.1:8011',
        origin: PAGE,
        'content-type': 'application/json',
        authorization: token && `Bearer ${token}`,
        ...headers,
      }
      // Headers set to undefined are dropped only after merging, so { origin: undefined } removes
      // the default origin. A call without a token sends no authorization in the same way.
      const response = await service.app.inject({
        method,
        url: url.replace(/^\/v1/, '/api/v1'),
        payload: body,
        headers: Object.fromEntries(Object.entries(sent).filter(([, value]) => value !== undefined)),
      })
      // An empty body gives null, and reading data from it would throw.
      const json = JSON.parse(response.body || 'null') as AnswerBody
      return { status: response.statusCode, headers: response.headers, json }
    },
  }
}

/** An account without a password, which spares the time that one takes. Answers an access token. */
export async function signInByCode({ ask, code }: TestService, email = 'ada@example.com'): Promise<string> {
  const flow_id = randomUUID()
  const headers = { 'x-auth-flow-secret': randomUUID() }
  // All four steps carry the same flow id and secret. The empty name starts the flow, which mails
  // the code that verify needs.
  const step = (name: string, body: object = {}) => ask(`POST /v1/auth/flows${name}`, { headers, body })
  await step('', { flow_id, method: 'email', email })
  await step(`/${flow_id}/verify`, { code: code() })
  await step(`/${flow_id}/registration`)
  const { json } = await step(`/${flow_id}/claim`)
  return json.data.token.access_token
}

/**
 * Shared by register and signIn, so that their defaults fit together.
 */
const PASSWORD = 'correct7horse'

/** Registers an account and answers what the page gets. */
export async function register(
  { ask, code }: TestService,
  email = 'ada@example.com',
  password = PASSWORD,
): Promise<SignedIn> {
  await ask('POST /v1/auth/email/send-code', { body: { email, scene: 'register' } })
  const { json } = await ask('POST /v1/auth/email/register', {
    body: { email, code: code(), password, password_confirm: password, client_type: 'desktop' },
  })
  return json.data
}

/**
 * Gives the whole answer, unlike register, so a test can also look at the status of a refused
 * login.
 */
export function signIn({ ask }: TestService, email = 'ada@example.com', password = PASSWORD): Promise<Answer> {
  return ask('POST /v1/auth/email/login', { body: { email, password, client_type: 'desktop' } })
}
