import type { Cancelable, HostPage, KeyChord, Off } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import type { PageState, ToHost } from '../in-page/wire.ts'
import { createNotices, raiseCancelable } from '../services/notices.ts'
import { linkPage, type PageDocument, type PageLink } from './page-link.ts'

/** What `schemes/` gives: every address below is the shell's own, whatever the engine calls it. */
export interface PageAddresses {
  attach(session: DevtoolsSession, page: { allowsNavigation(canonicalUrl: string): boolean }): void
  toEngineUrl(url: string): string
  toCanonicalUrl(url: string): string
}

export interface PageDependencies {
  addresses: PageAddresses
  /** Scripts for the page's own world and for the isolated one. */
  pageScript: string
  isolatedScript: string
  /** A request or report of the page, from a document that may speak. */
  receive(page: Page, document: PageDocument, message: ToHost): void
  /** Canonical URLs that begin like one of these are the application's own pages; only they may speak. */
  applicationUrls: readonly string[]
  /** A frame of the page has opened a window; its target follows. */
  windowOpened(targetId: string, url: string): void
  /** For a page that another one has opened: whoever decides there decides here too. */
  guardian?: Page
  log: Pick<Console, 'warn'>
}

type PageNotices = {
  'document': []
  'load-finished': []
  'destroyed': []
  'will-navigate': [Cancelable, string]
  'console': [level: string, text: string]
  'state': [PageState]
}

export class Page implements HostPage {
  readonly id: number
  /** Settles when the engine has given the page a target; rejects when it never will. */
  readonly #session = Promise.withResolvers<DevtoolsSession>()
  readonly #notices = createNotices<PageNotices>()
  readonly #dependencies: PageDependencies
  readonly #complain: (error: unknown) => void
  #link: PageLink | null = null
  #destroyed = false
  #loading = false
  /** The address that the shell itself has asked for: it needs no permission. */
  #ordered: string | null = null
  #decideNewWindow: ((url: string) => 'allow' | 'deny') | null = null

  constructor(id: number, dependencies: PageDependencies) {
    this.id = id
    this.#dependencies = dependencies
    this.#complain = complainUnlessGone(dependencies.log)
    this.#session.promise.catch(() => {})
  }

  on: HostPage['on'] = (event: keyof PageNotices, listener: (...details: never[]) => void): Off =>
    this.#notices.on(event, listener as () => void)

  watchState(listener: (state: PageState) => void): Off {
    return this.#notices.on('state', listener)
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isLoading(): boolean {
    return this.#loading
  }

  send(channel: string, payload: unknown): void {
    const document = this.#link?.document()
    if (document && this.#maySpeak(document)) document.post(['event', channel, payload])
  }

  async evaluate<T>(script: string): Promise<T> {
    const session = await this.#session.promise
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as T
  }

  async capturePng(): Promise<Uint8Array> {
    const session = await this.#session.promise
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  openDevTools(_options: { detached: boolean }): void {
    throw new Error('not yet')
  }

  decideNewWindow(decide: (url: string) => 'allow' | 'deny'): void {
    this.#decideNewWindow = decide
  }

  captureKeys(_chords: KeyChord[], _listener: (index: number) => void): Off {
    throw new Error('not yet')
  }

  async load(url: string): Promise<void> {
    this.#loading = true
    const session = await this.#session.promise
    this.#ordered = url
    const loaded = Promise.withResolvers<void>()
    const stopListening = this.#notices.on('load-finished', loaded.resolve)
    void session.closed.then(() => loaded.reject(new Error(`The window was closed before it had loaded ${url}`)))
    try {
      const { errorText } = await session.send('Page.navigate', { url: this.#dependencies.addresses.toEngineUrl(url) })
      if (errorText) throw new Error(`${url} cannot be loaded: ${errorText}`)
      await loaded.promise
    } finally {
      stopListening()
      this.#loading = false
    }
  }

  decideWindow(engineUrl: string): 'allow' | 'deny' {
    const { guardian, addresses } = this.#dependencies
    return this.#decideNewWindow?.(addresses.toCanonicalUrl(engineUrl)) ?? guardian?.decideWindow(engineUrl) ?? 'deny'
  }

  /** Answers false when the page has gone before it could. */
  async openWindow(url: string): Promise<boolean> {
    try {
      const session = await this.#session.promise
      const expression = `window.open(${JSON.stringify(url)}, '_blank', 'popup,noopener')`
      await session.send('Runtime.evaluate', { expression, userGesture: true })
      return true
    } catch {
      return false
    }
  }

  /**
   * Everything is sent at once and then the page is let go: waiting for an answer before that would block the page
   * that opened it.
   */
  attach(session: DevtoolsSession, targetId: string): void {
    const { addresses, isolatedScript, pageScript, log } = this.#dependencies
    const complain = this.#complain
    session.send('Page.enable').catch(complain)
    addresses.attach(session, { allowsNavigation: (url) => this.#allowsNavigation(url) })
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript }).catch(complain)
    this.#link = linkPage(session, targetId, {
      isolatedScript,
      receive: (document, message) => this.#receive(document, message),
      log,
    })
    session.on('Page.windowOpen', ({ url }) => this.#dependencies.windowOpened(targetId, url))
    session.on('Page.loadEventFired', () => this.#loadFinished())
    session.on('Runtime.consoleAPICalled', ({ type, args }) => {
      const text = args.map((arg) => arg.description ?? String(arg.value)).join(' ')
      this.#notices.raise('console', type, text)
    })
    session.send('Runtime.runIfWaitingForDebugger').catch(complain)
    this.#session.resolve(session)
  }

  destroy(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#session.reject(new Error('The window has been closed'))
    this.#notices.raise('destroyed')
  }

  #receive(document: PageDocument, message: ToHost): void {
    if (message[0] === 'document') this.#notices.raise('document')
    if (message[0] === 'document' || message[0] === 'state') this.#notices.raise('state', message.at(-1) as PageState)
    else if (this.#maySpeak(document)) this.#dependencies.receive(this, document, message)
  }

  #maySpeak({ url }: PageDocument): boolean {
    const canonical = this.#dependencies.addresses.toCanonicalUrl(url)
    return this.#dependencies.applicationUrls.some((start) => canonical.startsWith(start))
  }

  #allowsNavigation(url: string): boolean {
    if (url === this.#ordered) {
      this.#ordered = null
      return true
    }
    return this.#permits(url)
  }

  #permits(url: string): boolean {
    const refused = raiseCancelable((event) => this.#notices.raise('will-navigate', event, url))
    const { guardian } = this.#dependencies
    return !refused && (!guardian || guardian.#permits(url))
  }

  #loadFinished(): void {
    const url = this.#link?.document()?.url
    if (!url || url.startsWith('data:') || url.startsWith('chrome-error:')) return
    this.#loading = false
    this.#notices.raise('load-finished')
  }
}
