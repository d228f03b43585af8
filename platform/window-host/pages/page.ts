import type { Protocol } from 'devtools-protocol'
import type { Cancelable, HostPage, KeyChord, Off } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { DocumentMessage, FrameMessage, PageState } from '../in-page/wire.ts'
import { createNotices, raiseCancelable } from '../services/notices.ts'
import { forwardConsole } from './console.ts'
import { linkPage, type PageDocument, type PageLink } from './page-link.ts'

/** What `schemes/` gives: outside the engine everybody knows pages by the shell's own addresses. */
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
  /** Canonical URLs that begin like one of these are the application's own pages; only they may speak. */
  applicationUrls: readonly string[]
  /** For a page that another one has opened: whoever decides there decides here too. */
  guardian?: Page
  receive(page: Page, document: PageDocument, message: DocumentMessage): void
  menuWanted(page: Page): void
  /** A frame of the page asked for a window, and may have it. */
  openPermitted(opener: Page, canonicalUrl: string): void
  /** A frame of this target has opened a window of the engine's own, which comes next. */
  engineOpened(opener: Page, targetId: string, engineUrl: string): void
  complain(error: unknown): void
}

type PageNotices = {
  'document': []
  'load-finished': []
  'destroyed': []
  'will-navigate': [Cancelable, string]
  'console': [level: string, text: string]
  'state': [PageState]
  'loaded': [loaderId: string]
}

interface KeyCapture {
  chords: KeyChord[]
  listener: (index: number) => void
}

export class Page implements HostPage {
  readonly id: number
  readonly #dependencies: PageDependencies
  readonly #notices = createNotices<PageNotices>()
  /** Settles when the engine has given the page a target; rejects when it never will. */
  readonly #session = Promise.withResolvers<DevtoolsSession>()
  readonly #links = new Set<PageLink>()
  #mainLink: PageLink | null = null
  #destroyed = false
  #loading = false
  /** The address that the shell itself has asked for: it needs no permission. */
  #ordered: string | null = null
  #decideNewWindow: ((url: string) => 'allow' | 'deny') | null = null
  #captures: KeyCapture[] = []

  constructor(id: number, dependencies: PageDependencies) {
    this.id = id
    this.#dependencies = dependencies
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
    const document = this.#mainLink?.document()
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

  captureKeys(chords: KeyChord[], listener: (index: number) => void): Off {
    const capture = { chords, listener }
    this.#captures = [...this.#captures, capture]
    this.#tellChords()
    return () => {
      this.#captures = this.#captures.filter((other) => other !== capture)
      this.#tellChords()
    }
  }

  async load(url: string): Promise<void> {
    const { addresses } = this.#dependencies
    const engineUrl = new URL(addresses.toEngineUrl(url)).href
    const session = await this.#session.promise
    const finished = new Set<string>()
    const wait = Promise.withResolvers<void>()
    let awaited: string | undefined
    const stopListening = this.#notices.on('loaded', (loaderId) => {
      finished.add(loaderId)
      if (loaderId === awaited) wait.resolve()
    })
    this.#loading = true
    this.#ordered = addresses.toCanonicalUrl(engineUrl)
    try {
      const { loaderId, errorText } = await session.send('Page.navigate', { url: engineUrl })
      if (errorText) throw new Error(`${url} cannot be loaded: ${errorText}`)
      awaited = loaderId
      if (!loaderId || finished.has(loaderId)) return
      void session.closed.then(() => wait.reject(new Error(`The window was closed before ${url} had loaded`)))
      await wait.promise
    } finally {
      stopListening()
    }
  }

  /**
   * Everything is sent at once and then the page is let go: waiting for an answer before that would block the page
   * that has opened it. But only once all is in place may it go anywhere, or its next document would begin without.
   */
  attach({ session: openSession }: Pick<DevtoolsConnection, 'session'>, sessionId: string, targetId: string): void {
    const { pageScript, complain } = this.#dependencies
    const session = openSession(sessionId)
    session.send('Page.enable').catch(complain)
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript }).catch(complain)
    this.#mainLink = this.#attachFrames(openSession, session, targetId, targetId)
    this.#watchLoading(session, targetId)
    forwardConsole(session, (level, text) => this.#notices.raise('console', level, text), complain)
    session.send('Runtime.runIfWaitingForDebugger').then(() => this.#session.resolve(session), complain)
  }

  destroyed(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#loading = false
    this.#session.reject(new Error('The window has been closed'))
    this.#notices.raise('destroyed')
  }

  /** Answers false when the page has gone before it could. */
  async openWindow(url: string): Promise<boolean> {
    const expression = `window.open(${JSON.stringify(url)}, '_blank', 'popup,noopener')`
    try {
      await this.#evaluateAside({ expression })
      return true
    } catch {
      return false
    }
  }

  newWindowWanted(engineUrl: string): void {
    const url = this.#dependencies.addresses.toCanonicalUrl(engineUrl)
    if (this.#decide(url) === 'allow') this.#dependencies.openPermitted(this, url)
  }

  /** Outside the page's own world, where the page cannot have replaced anything; with the rights of a user's click. */
  async #evaluateAside(call: { expression: string }): Promise<Protocol.Runtime.RemoteObject> {
    const session = await this.#session.promise
    for (;;) {
      const document = this.#mainLink?.document() ?? await this.#nextDocument()
      try {
        const { result } = await session.send('Runtime.evaluate', {
          ...call,
          uniqueContextId: document.contextId,
          awaitPromise: true,
          userGesture: true,
        })
        return result
      } catch (error) {
        if (this.#mainLink?.document() === document) throw error
        // The next document has begun meanwhile.
      }
    }
  }

  #nextDocument(): Promise<PageDocument> {
    return new Promise((resolve, reject) => {
      const stop = [
        this.on('document', () => settle(() => resolve(this.#mainLink!.document()!))),
        this.on('destroyed', () => settle(() => reject(new Error('The window has been closed')))),
      ]
      function settle(finish: () => void): void {
        for (const off of stop) off()
        finish()
      }
    })
  }

  /** Frames of other sites have processes, and so targets, of their own. */
  #attachFrames(
    openSession: DevtoolsConnection['session'],
    session: DevtoolsSession,
    targetId: string,
    mainFrameId: string | null,
  ): PageLink {
    const { addresses, isolatedScript, engineOpened, complain } = this.#dependencies
    addresses.attach(session, { allowsNavigation: (url) => this.#allowsNavigation(url) })
    session.on('Page.windowOpen', ({ url }) => engineOpened(this, targetId, url))
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const frame = openSession(sessionId)
      frame.send('Page.enable').catch(complain)
      this.#attachFrames(openSession, frame, targetInfo.targetId, null)
      frame.send('Runtime.runIfWaitingForDebugger').catch(complain)
    })
    session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    }).catch(complain)

    const link = linkPage(session, mainFrameId, {
      isolatedScript,
      receive: (document, message) => this.#receive(document, message),
      receiveFromFrame: (message) => this.#receiveFromFrame(message),
      chords: () => this.#allCaptures().flatMap((capture) => capture.chords),
      complain,
    })
    this.#links.add(link)
    void session.closed.then(() => this.#links.delete(link))
    return link
  }

  #receive(document: PageDocument, message: DocumentMessage): void {
    if (message[0] === 'document') this.#notices.raise('document')
    if (message[0] === 'document' || message[0] === 'state') this.#notices.raise('state', message.at(-1) as PageState)
    else if (this.#maySpeak(document)) this.#dependencies.receive(this, document, message)
  }

  #receiveFromFrame(message: FrameMessage): void {
    const [kind, detail] = message
    if (kind === 'key') this.#keyPressed(detail)
    if (kind === 'menu-wanted') this.#dependencies.menuWanted(this)
    if (kind === 'window-wanted') this.newWindowWanted(detail)
    if (kind === 'link' && this.#permits(detail)) this.load(detail).catch(this.#dependencies.complain)
  }

  #maySpeak({ url }: PageDocument): boolean {
    const canonical = this.#dependencies.addresses.toCanonicalUrl(url)
    return this.#dependencies.applicationUrls.some((start) => canonical.startsWith(start))
  }

  #allCaptures(): KeyCapture[] {
    return [...this.#captures, ...(this.#dependencies.guardian ? this.#dependencies.guardian.#allCaptures() : [])]
  }

  #tellChords(): void {
    for (const link of this.#links) link.tellChords()
  }

  #keyPressed(index: number): void {
    for (const { chords, listener } of this.#allCaptures()) {
      if (index < chords.length) return listener(index)
      index -= chords.length
    }
  }

  #decide(canonicalUrl: string): 'allow' | 'deny' {
    const { guardian } = this.#dependencies
    return this.#decideNewWindow?.(canonicalUrl) ?? (guardian ? guardian.#decide(canonicalUrl) : 'deny')
  }

  #allowsNavigation(url: string): boolean {
    if (url !== this.#ordered) return this.#permits(url)
    this.#ordered = null
    return true
  }

  #permits(url: string): boolean {
    const refused = raiseCancelable((event) => this.#notices.raise('will-navigate', event, url))
    const { guardian } = this.#dependencies
    return !refused && (!guardian || guardian.#permits(url))
  }

  #watchLoading(session: DevtoolsSession, mainFrameId: string): void {
    let current = { loaderId: '', url: '' }
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === mainFrameId) this.#loading = true
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === mainFrameId) this.#loading = false
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === mainFrameId) current = frame
    })
    session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (name !== 'load' || frameId !== mainFrameId) return
      // The blank page of a new window and the engine's error page are nobody's pages.
      if (loaderId === current.loaderId && !/^(data|about|chrome-error):/.test(current.url)) {
        this.#loading = false
        this.#notices.raise('load-finished')
      }
      this.#notices.raise('loaded', loaderId)
    })
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }).catch(this.#dependencies.complain)
  }
}
