import type { Protocol } from 'devtools-protocol'
import type { HostSchemes } from '../../../shell/host/desktop-host.ts'
import { DevtoolsError, type DevtoolsSession } from '../devtools/session.ts'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import addressScript from '../in-page/shell-addresses.ts?script'
import { openBodyServer, type BodyServer } from './body-server.ts'
import { downloadHeaders, readDownloadMark } from './download-links.ts'
import { userDownloadsFolder } from './downloads-folder.ts'
import { saveDownloads } from './downloads.ts'
import { sizedHeaders, type EngineAnswer } from './engine-answers.ts'
import { createEngineUrls, type EngineUrls } from './engine-urls.ts'
import { loadFile } from './file-answers.ts'
import { createRequestAnswers, type SchemeHandler } from './request-answers.ts'

/** Answers what the page engine asks of the shell's own schemes, under the addresses that the engine accepts. */
export interface SchemeInterception extends EngineUrls {
  host: HostSchemes
  /** Opens what the engine has to know from its start, and answers the switches that tell it. */
  prepare(): Promise<Record<string, string>>
  /** For the engine's own session: downloads, and frames that run in other processes than their page. */
  attachEngine(engine: DevtoolsSession): void
  /** For each page before it runs: nothing is awaited. */
  attach(session: DevtoolsSession, page: InterceptedPage): void
}

export interface InterceptedPage {
  /** Asked for each document of the main frame. Refused, the page keeps the one that it has. */
  allowsNavigation(canonicalUrl: string): boolean
}

export interface SchemeInterceptionOptions {
  log: Pick<Console, 'warn'>
  downloadsFolder?: string
}

type PausedRequest = Protocol.Fetch.RequestPausedEvent

export function createSchemeInterception(options: SchemeInterceptionOptions): SchemeInterception {
  const { log, downloadsFolder = userDownloadsFolder() } = options
  const schemes = new Set<string>()
  const handlers = new Map<string, SchemeHandler>()
  const urls = createEngineUrls(schemes)
  const answerRequest = createRequestAnswers({ handlers, urls })
  const complain = complainUnlessGone(log)
  let bodyServer: BodyServer | null = null

  function intercept(session: DevtoolsSession, patterns: Protocol.Fetch.RequestPattern[], page?: MainFrame): void {
    session.on('Fetch.requestPaused', (paused) => {
      const done = isAnswered(paused) ? passOn(session, paused) : answer(session, paused, page)
      done.catch((error: unknown) => fail(session, paused, error))
    })
    for (const scheme of schemes) {
      patterns.push({ urlPattern: `${scheme}:*` }, { urlPattern: `https://*.${scheme}.invalid/*` })
    }
    session.send('Fetch.enable', { patterns }).catch(complain)
  }

  async function answer(session: DevtoolsSession, paused: PausedRequest, page?: MainFrame): Promise<void> {
    const { requestId, request, resourceType } = paused
    const url = urls.toCanonicalUrl(request.url)
    const fileName = readDownloadMark(request.urlFragment)
    if (fileName === null && page && await page.refuses(paused, url)) {
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else if (!schemes.has(url.split(':', 1)[0]!)) {
      await session.send('Fetch.continueRequest', { requestId, interceptResponse: fileName !== null })
    } else {
      const given = await answerRequest(request, resourceType)
      const headers = fileName === null ? given.headers : downloadHeaders(given, fileName)
      await deliver(session, paused, { ...given, headers })
    }
  }

  async function deliver(session: DevtoolsSession, paused: PausedRequest, answer: EngineAnswer): Promise<void> {
    const { requestId } = paused
    if (!bodyServer || !goesApart(answer, paused.resourceType)) return fulfil(session, requestId, answer)
    await session.send('Fetch.continueRequest', { requestId, url: bodyServer.offer(answer), interceptResponse: true })
  }

  /** An answer has come from elsewhere, or has failed to. */
  async function passOn(session: DevtoolsSession, paused: PausedRequest): Promise<void> {
    const { requestId, request, responseErrorReason, responseStatusCode: status = 0 } = paused
    const fileName = readDownloadMark(request.urlFragment)
    const offered = bodyServer?.take(request.url)
    if (offered && responseErrorReason) {
      await fulfil(session, requestId, offered)
    } else if (offered) {
      const responseHeaders = sizedHeaders(offered)
      await session.send('Fetch.continueResponse', { requestId, responseCode: status, responseHeaders })
    } else if (responseErrorReason) {
      throw new Error(`The engine could not ask for it: ${responseErrorReason}`)
    } else if (fileName !== null && !isRedirect(status)) {
      const responseHeaders = downloadHeaders({ status, headers: paused.responseHeaders ?? [] }, fileName)
      await session.send('Fetch.continueResponse', { requestId, responseCode: status, responseHeaders })
    } else {
      await session.send('Fetch.continueResponse', { requestId })
    }
  }

  /** Whatever has gone wrong, the page must not wait for ever, nor give way to a download that failed. */
  function fail(session: DevtoolsSession, { requestId, request }: PausedRequest, error: unknown): void {
    if (isForgotten(error)) return
    const scheme = urls.toCanonicalUrl(request.url).split(':', 1)[0]
    log.warn(`[window-host] a request to "${scheme}" has failed`, error)
    const errorReason = readDownloadMark(request.urlFragment) === null ? 'Failed' : 'Aborted'
    session.send('Fetch.failRequest', { requestId, errorReason }).catch(complain)
  }

  return {
    ...urls,
    host: {
      grantPrivileges(granted) {
        for (const { scheme } of granted) schemes.add(scheme)
      },
      handle(scheme, handler) {
        handlers.set(scheme, handler)
      },
      loadFile,
    },
    async prepare() {
      bodyServer = await openBodyServer()
      // Else the engine would guard the server like any other on this machine, and so from pages that may not reach one.
      return { 'ip-address-space-overrides': `${bodyServer.endpoint}=public` }
    },
    attachEngine(engine) {
      intercept(engine, [])
      saveDownloads(engine, downloadsFolder, log)
      void engine.closed.then(() => bodyServer?.close())
    },
    attach(session, page) {
      const target = session.send('Target.getTargetInfo')
      target.catch(complain)
      intercept(session, [{ urlPattern: '*', resourceType: 'Document' }], {
        async refuses({ frameId, resourceType, request }, url) {
          if (resourceType !== 'Document' || frameId !== (await target).targetInfo.targetId) return false
          return !page.allowsNavigation(url + (request.urlFragment ?? ''))
        },
      })
      const source = `(() => { ${addressScript}\nexported.translateAddresses(${JSON.stringify([...schemes])}) })()`
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }).catch(complain)
    },
  }
}

interface MainFrame {
  refuses(paused: PausedRequest, canonicalUrl: string): Promise<boolean>
}

const LARGE_BODY_BYTES = 128 * 1024

/**
 * Players leave connections unread while they pause. And what comes over a connection to this machine may in turn reach
 * others here, so no document that can run scripts does.
 */
function goesApart({ headers, body }: EngineAnswer, resourceType: Protocol.Network.ResourceType): boolean {
  if (body.length < LARGE_BODY_BYTES || resourceType === 'Media') return false
  return resourceType !== 'Document' || headers.some(({ value }) => value === 'application/pdf')
}

async function fulfil(session: DevtoolsSession, requestId: string, answer: EngineAnswer): Promise<void> {
  await session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responseHeaders: sizedHeaders(answer),
    body: answer.body.toString('base64'),
  })
}

function isAnswered({ responseErrorReason, responseStatusCode }: PausedRequest): boolean {
  return responseErrorReason !== undefined || responseStatusCode !== undefined
}

function isRedirect(status: number): boolean {
  return status >= 300 && status < 400
}

/** The page has given the request up, or is gone itself. */
function isForgotten(error: unknown): boolean {
  return error instanceof DevtoolsError && (error.code === 'CLOSED' || error.message.includes('InterceptionId'))
}
