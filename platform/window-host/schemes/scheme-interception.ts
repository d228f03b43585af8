import type { Protocol } from 'devtools-protocol'
import { SITE_HOSTS } from '@quillstead/types/site-rules'
import type { HostSchemes } from '../../../shell/host/desktop-host.ts'
import { DevtoolsError, type DevtoolsSession } from '../devtools/session.ts'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import addressScript from '../in-page/shell-addresses.ts?script'
import { completeAnswer, deliverAnswer, isAnswered, type PausedRequest } from './answer-delivery.ts'
import type { BodyServer } from './body-server.ts'
import { downloadHeaders, readDownloadMark } from './download-links.ts'
import { userDownloadsFolder } from './downloads-folder.ts'
import { saveDownloads } from './downloads.ts'
import { createEarlyAnswers } from './early-answers.ts'
import { createEngineUrls, type EngineUrls } from './engine-urls.ts'
import { loadFile } from './file-answers.ts'
import { FOREIGN_DOCUMENT_POLICY } from './foreign-documents.ts'
import { createRequestAnswers, type SchemeHandler } from './request-answers.ts'

/** Answers what the page engine asks of the shell's own schemes, under the addresses that the engine accepts. */
export interface SchemeInterception extends EngineUrls {
  host: Omit<HostSchemes, 'grantPrivileges'>
  /** For the engine's own session: downloads, and frames that run in other processes than their page. */
  attachEngine(engine: DevtoolsSession, bodyServer: BodyServer | null): void
  /** For a page that will be asked for as soon as the engine has started. */
  expect(engineUrl: string): void
  /** For each page before it runs: nothing is awaited. */
  attach(session: DevtoolsSession, page: InterceptedPage): void
  /** For the engine of the websites: of all that is ours, it shows sites of the agent alone. */
  attachSites(engine: DevtoolsSession): void
  /** The same for a page of another engine, which may not reach this computer: all goes over the pipe. */
  attachElsewhere(session: DevtoolsSession, page: InterceptedPage): void
}

export interface InterceptedPage {
  /** Asked for each document of the main frame. Refused, the page keeps the one that it has. */
  allowsNavigation(canonicalUrl: string): boolean | Promise<boolean>
}

export interface SchemeInterceptionOptions {
  /** Complete before the engine is attached. */
  schemes: ReadonlySet<string>
  /** Whether a document at this address is one of the application's own. */
  isApplication(canonicalUrl: string): boolean
  log: Pick<Console, 'warn'>
  downloadsFolder?: string
}

export function createSchemeInterception(options: SchemeInterceptionOptions): SchemeInterception {
  const { schemes, isApplication, log, downloadsFolder = userDownloadsFolder() } = options
  const handlers = new Map<string, SchemeHandler>()
  const urls = createEngineUrls(schemes)
  const answerRequest = createRequestAnswers({ handlers, urls })
  const earlyAnswers = createEarlyAnswers(answerRequest)
  const complain = complainUnlessGone(log)
  const ownAddresses = (): RequestPattern[] =>
    [...schemes].flatMap((scheme) => [{ urlPattern: `${scheme}:*` }, { urlPattern: `https://*.${scheme}.invalid/*` }])
  let bodyServer: BodyServer | null = null

  function intercept(
    session: DevtoolsSession,
    further: RequestPattern[],
    refuses: RefuseRequest,
    server = () => bodyServer,
    own = ownAddresses(),
  ): void {
    session.on('Fetch.requestPaused', (paused) => {
      const done = isAnswered(paused)
        ? completeAnswer(session, paused, server())
        : answer(session, paused, refuses, server())
      done.catch((error: unknown) => fail(session, paused, error))
    })
    session.send('Fetch.enable', { patterns: [...own, ...further] }).catch(complain)
  }

  async function answer(
    session: DevtoolsSession,
    paused: PausedRequest,
    refuses: RefuseRequest,
    server: BodyServer | null,
  ): Promise<void> {
    const { requestId, request, resourceType } = paused
    const fileName = readDownloadMark(request.urlFragment)
    if (fileName === null && (await refuses(paused))) {
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else if (!schemes.has(schemeOf(request.url))) {
      await session.send('Fetch.continueRequest', { requestId, interceptResponse: fileName !== null })
    } else {
      const given = await (earlyAnswers.take(request) ?? answerRequest(request, resourceType))
      const headers = fileName === null ? [...given.headers] : downloadHeaders(given, fileName)
      const isForeign = resourceType === 'Document' && !isApplication(urls.toCanonicalUrl(request.url))
      if (isForeign) headers.push(FOREIGN_DOCUMENT_POLICY)
      await deliverAnswer(session, paused, { ...given, headers }, server)
    }
  }

  /** Whatever has gone wrong, the page must not wait for ever, nor give way to a download that failed. */
  function fail(session: DevtoolsSession, { requestId, request }: PausedRequest, error: unknown): void {
    if (isForgotten(error)) return
    log.warn(`[window-host] a request to "${schemeOf(request.url)}" has failed`, error)
    const errorReason = readDownloadMark(request.urlFragment) === null ? 'Failed' : 'Aborted'
    session.send('Fetch.failRequest', { requestId, errorReason }).catch((refusal: unknown) => {
      if (!isForgotten(refusal)) complain(refusal)
    })
  }

  function attach(session: DevtoolsSession, page: InterceptedPage, server?: () => null): void {
    const target = session.send('Target.getTargetInfo')
    target.catch(complain)
    const everyDocument: RequestPattern = { urlPattern: '*', resourceType: 'Document' }
    async function refuses({ frameId, resourceType, request }: PausedRequest): Promise<boolean> {
      if (resourceType !== 'Document' || frameId !== (await target).targetInfo.targetId) return false
      return !(await page.allowsNavigation(urls.toCanonicalUrl(request.url) + (request.urlFragment ?? '')))
    }
    intercept(session, [everyDocument], refuses, server)
    const source = `(() => { ${addressScript}\nexported.translateAddresses(${JSON.stringify([...schemes])}) })()`
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }).catch(complain)
  }

  function schemeOf(url: string): string {
    return urls.toCanonicalUrl(url).split(':', 1)[0]!
  }

  return {
    ...urls,
    host: {
      handle(scheme, handler) {
        handlers.set(scheme, handler)
      },
      loadFile,
    },
    expect: earlyAnswers.prepare,
    attachEngine(engine, server) {
      bodyServer = server
      intercept(engine, [], async () => false)
      saveDownloads(engine, downloadsFolder, log)
    },
    attachSites: (engine) =>
      intercept(
        engine,
        [],
        async () => false,
        () => null,
        [{ urlPattern: `https://*${SITE_HOSTS}/*` }],
      ),
    attach: (session, page) => attach(session, page),
    attachElsewhere: (session, page) => attach(session, page, () => null),
  }
}

type RequestPattern = Protocol.Fetch.RequestPattern
type RefuseRequest = (paused: PausedRequest) => Promise<boolean>

/** The page has given the request up, or is gone itself. */
function isForgotten(error: unknown): boolean {
  return error instanceof DevtoolsError && (error.code === 'CLOSED' || error.message.includes('InterceptionId'))
}
