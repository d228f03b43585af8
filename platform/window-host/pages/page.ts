import type { Protocol } from 'devtools-protocol'
import type { Cancelable, HostPage, KeyChord, Off, WindowWish } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { DocumentMessage, FrameMessage, PageState, Panel, PanelAnswer, ViewInput } from '../in-page/wire.ts'
import { createNotices, raiseCancelable } from '../services/notices.ts'
import { forwardConsole } from './console.ts'
import { createPageCommands, type PageCommands, type PageTarget } from './page-commands.ts'
import { reviveCrashedPage } from './page-crashes.ts'
import { linkPage, type PageDocument, type PageLink } from './page-link.ts'
import { createPageLoading, type PageLoading } from './page-loading.ts'
import { createPanels, type OpenPanel } from './panels.ts'

/** What `schemes/` gives: outside the engine everybody knows pages by the shell's own addresses. */
export interface PageAddresses {
  attach(session: DevtoolsSession, page: { allowsNavigation(canonicalUrl: string): Promise<boolean> }): void
  expect(engineUrl: string): void
  toEngineUrl(url: string): string
  toCanonicalUrl(url: string): string
}

export interface PageDependencies {
  addresses: PageAddresses
  /** Scripts for the page's own world and for the isolated one. */
  pageScript: string
  isolatedScript: string
  /** Whether a page at this address is one of the application's own: only they may speak. */
  isApplication(canonicalUrl: string): boolean
  userAgent(): string
  /** How the user's system writes times. Null: as the engine does. */
  clock: string | null
  /** There is nobody to answer what `alert`, `confirm` and `prompt` ask. */
  headless: boolean
  receive(page: Page, document: PageDocument, message: DocumentMessage): void
  menuWanted(page: Page): void
  /**
   * A frame of this target has opened a window of the engine's own, which comes next. Answers whether the shell had
   * ordered it.
   */
  engineOpened(targetId: string, engineUrl: string): boolean
  complain(error: unknown): void
}

type PageNotices = {
  document: []
  'load-finished': []
  destroyed: []
  'will-navigate': [Cancelable, string]
  'window-wanted': [url: string, wish: WindowWish]
  console: [level: string, text: string]
  state: [PageState]
  view: [id: number, input: ViewInput]
}

interface AsideResult {
  /** Where the result's object can be asked for more. */
  session: DevtoolsSession
  result: Protocol.Runtime.RemoteObject
}

export interface AttachedTarget {
  sessionId: string
  targetInfo: Pick<Protocol.Target.TargetInfo, 'targetId'>
  waitingForDebugger: boolean
}

interface KeyCapture {
  chords: KeyChord[]
  listener: (index: number) => void
}

export class Page implements HostPage {
  readonly id: number
  readonly commands: PageCommands
  readonly #dependencies: PageDependencies
  readonly #notices = createNotices<PageNotices>()
  /** Settles when the engine has a target for the page; rejects when it never will. */
  #target = Promise.withResolvers<PageTarget>()
  readonly #links = new Set<PageLink>()
  readonly #panels = createPanels(() => this.#document)
  #document: PageDocument | null = null
  /** It is one of the application's own. */
  #maySpeak = false
  readonly #loading: PageLoading
  /** The address that the shell itself has asked for: it needs no permission. */
  #orderedUrl: string | null = null
  #captures: KeyCapture[] = []
  #isAttached = false
  /** What it showed when its engine ended. */
  #lostUrl: string | null = null
  #destroyed = false

  constructor(id: number, dependencies: PageDependencies) {
    this.id = id
    this.#dependencies = dependencies
    this.#target.promise.catch(() => {})
    this.#loading = createPageLoading({
      target: () => this.#target.promise,
      finished: () => this.#notices.raise('load-finished'),
      isApplication: (url) => this.#isApplication(url),
      complain: dependencies.complain,
    })
    this.commands = createPageCommands(
      () => this.#target.promise,
      (error) => {
        if (!this.#destroyed) dependencies.complain(error)
      },
    )
  }

  on: HostPage['on'] = (event: keyof PageNotices, listener: (...details: never[]) => void): Off =>
    this.#notices.on(event, listener as () => void)

  watchState(listener: (state: PageState) => void): Off {
    return this.#notices.on('state', listener)
  }

  /** What the user does in the websites that are drawn over this page. */
  watchViews(listener: (id: number, input: ViewInput) => void): Off {
    return this.#notices.on('view', listener)
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isLoading(): boolean {
    return !this.#destroyed && this.#loading.isLoading()
  }

  send(channel: string, payload: unknown): void {
    if (this.#maySpeak) this.#document?.post(['event', channel, payload])
  }

  async evaluate<T>(script: string): Promise<T> {
    const { session } = await this.#target.promise
    const answer = await session.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    return unwrap(answer).value as T
  }

  async capturePng(): Promise<Uint8Array> {
    const { session } = await this.#target.promise
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  /** They always open in a window of their own. */
  openDevTools(): void {
    this.commands.openDevTools()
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
    if (!this.#isAttached) addresses.expect(engineUrl)
    try {
      await this.#loading.load(engineUrl, () => void (this.#orderedUrl = addresses.toCanonicalUrl(engineUrl)))
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error)
      throw new Error(`${url} cannot be loaded: ${reason}`, { cause: error })
    }
  }

  /** Draws something over the page and out of its reach. */
  openPanel(panel: Panel, answered: (answer: PanelAnswer) => void): OpenPanel {
    return this.#panels.open(panel, answered)
  }

  /** Outside the page's own world, where the page cannot have replaced anything; with the rights of a user's click. */
  async evaluateAside(expression: string): Promise<AsideResult> {
    for (;;) {
      const { session } = await this.#target.promise
      const document = this.#document ?? (await this.#nextDocument())
      try {
        const answer = await session.send('Runtime.evaluate', {
          expression,
          uniqueContextId: document.contextId,
          awaitPromise: true,
          userGesture: true,
        })
        return { session, result: unwrap(answer) }
      } catch (error) {
        if (this.#document === document) throw error
        // The next document has begun meanwhile.
      }
    }
  }

  /**
   * Everything is sent at once and then the page is let go: waiting for an answer before that would block the page
   * that has opened it. A page that stood still may go somewhere only then; the engine's first one never stands still.
   */
  attach(
    { engine, session: openSession }: Pick<DevtoolsConnection, 'engine' | 'session'>,
    attached: AttachedTarget,
  ): void {
    const { addresses, pageScript, userAgent, clock, complain } = this.#dependencies
    const session = openSession(attached.sessionId)
    this.#isAttached = true
    const { targetId } = attached.targetInfo
    const allows = (url: string) => this.#allowsNavigation(url)
    session.send('Page.enable').catch(complain)
    addresses.attach(session, {
      async allowsNavigation(url) {
        // A document that begins before its scripts are in place would do without them.
        await isPrepared
        return allows(url)
      },
    })
    session.send('Emulation.setUserAgentOverride', { userAgent: userAgent() }).catch(complain)
    if (clock) session.send('Emulation.setLocaleOverride', { locale: clock }).catch(complain)
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript }).catch(complain)
    this.#attachFrames(openSession, session, targetId, targetId)
    this.#loading.follow(session, targetId)
    forwardConsole(session, (level, text) => this.#notices.raise('console', level, text), complain)
    reviveCrashedPage(session, complain)
    session.on('Page.javascriptDialogOpening', ({ type, url }) => {
      const isLeaving = type === 'beforeunload'
      // What a foreign document wants to keep holds up nobody.
      if (!this.#dependencies.headless && (!isLeaving || this.#isApplication(url))) return
      session.send('Page.handleJavaScriptDialog', { accept: isLeaving }).catch(complain)
    })
    const isPrepared = session.send('Runtime.runIfWaitingForDebugger').catch(complain)
    const target = { engine, session, targetId }
    const { resolve } = this.#target
    if (attached.waitingForDebugger) void isPrepared.then(() => resolve(target))
    else resolve(target)
    if (this.#lostUrl) this.load(this.#lostUrl).catch(complain)
    this.#lostUrl = null
  }

  /** Its engine has ended. The next one that draws it loads it again. */
  release(): void {
    const address = this.#loading.address()
    this.#lostUrl = address && this.#dependencies.addresses.toCanonicalUrl(address)
    this.#isAttached = false
    this.#document = null
    this.#maySpeak = false
    this.#target = Promise.withResolvers()
    this.#target.promise.catch(() => {})
  }

  destroyed(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#document = null
    this.#target.reject(new Error('The window has been closed'))
    this.#notices.raise('destroyed')
  }

  /** Frames of other sites have processes, and so targets, of their own. */
  #attachFrames(
    openSession: DevtoolsConnection['session'],
    session: DevtoolsSession,
    targetId: string,
    mainFrameId: string | null,
  ): void {
    const { isolatedScript, engineOpened, complain } = this.#dependencies
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      const isOrdered = engineOpened(targetId, url)
      // Foreign content may stand in a frame: without the user it opens nothing.
      if (!isOrdered && userGesture) this.#windowWanted(url, 'document')
    })
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const target = openSession(sessionId)
      if (targetInfo.type === 'iframe') {
        target.send('Page.enable').catch(complain)
        this.#attachFrames(openSession, target, targetInfo.targetId, null)
      }
      // The engine holds workers too, so they must be attached to only to let them go.
      target.send('Runtime.runIfWaitingForDebugger').catch(complain)
    })
    session
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }, { type: 'worker' }],
      })
      .catch(complain)

    const link = linkPage(session, mainFrameId, {
      isolatedScript,
      receive: (document, message) => this.#receive(document, message),
      receiveFromFrame: (message) => this.#receiveFromFrame(message),
      chords: () => this.#captures.flatMap((capture) => capture.chords),
      complain,
    })
    this.#links.add(link)
    void session.closed.then(() => this.#links.delete(link))
  }

  #receive(document: PageDocument, message: DocumentMessage): void {
    const [kind] = message
    if (kind === 'document') {
      this.#document = document
      this.#maySpeak = this.#isApplication(document.url)
      this.#notices.raise('document')
      this.#notices.raise('state', message[2])
      this.#panels.drawAll()
    } else if (kind === 'state') {
      this.#notices.raise('state', message[1])
    } else if (kind === 'panel') {
      this.#panels.answered(message[1], message[2])
    } else if (kind === 'view') {
      this.#notices.raise('view', message[1], message[2])
    } else if (this.#maySpeak) {
      this.#dependencies.receive(this, document, message)
    }
  }

  #receiveFromFrame(message: FrameMessage): void {
    const [kind, detail, wish] = message
    if (kind === 'key') this.#keyPressed(detail)
    if (kind === 'menu-wanted') this.#dependencies.menuWanted(this)
    if (kind === 'window-wanted') this.#windowWanted(detail, wish)
    if (kind === 'navigation-wanted' && this.#permits(detail)) this.load(detail).catch(this.#dependencies.complain)
  }

  #isApplication(engineUrl: string): boolean {
    const { addresses, isApplication } = this.#dependencies
    return isApplication(addresses.toCanonicalUrl(engineUrl))
  }

  #nextDocument(): Promise<PageDocument> {
    return new Promise((resolve, reject) => {
      const stop = [
        this.on('document', () => settle(() => resolve(this.#document!))),
        this.on('destroyed', () => settle(() => reject(new Error('The window has been closed')))),
      ]
      function settle(finish: () => void): void {
        for (const off of stop) off()
        finish()
      }
    })
  }

  #tellChords(): void {
    for (const link of this.#links) link.tellChords()
  }

  #keyPressed(index: number): void {
    for (const { chords, listener } of this.#captures) {
      if (index < chords.length) return listener(index)
      index -= chords.length
    }
  }

  #windowWanted(engineUrl: string, wish: WindowWish): void {
    this.#notices.raise('window-wanted', this.#dependencies.addresses.toCanonicalUrl(engineUrl), wish)
  }

  #allowsNavigation(url: string): boolean {
    if (url !== this.#orderedUrl) return this.#permits(url)
    this.#orderedUrl = null
    return true
  }

  #permits(url: string): boolean {
    return !raiseCancelable((event) => this.#notices.raise('will-navigate', event, url))
  }
}

function unwrap({ result, exceptionDetails }: Protocol.Runtime.EvaluateResponse): Protocol.Runtime.RemoteObject {
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result
}
