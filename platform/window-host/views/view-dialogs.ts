import type { DevtoolsSession } from '../devtools/session.ts'
import type { Dialog, DialogAnswer } from '../in-page/wire.ts'
import type { ViewStateWatch } from './view-state.ts'

/** What a site asks the user while it stands still. */
export interface ViewDialogs {
  /** Null: there is none. */
  current(): Dialog | null
  answer(answer: DialogAnswer): void
  /** For a site that shows nothing without it. Null: the user won't. */
  askToSignIn(site: string): Promise<{ username: string; password: string } | null>
}

export interface ViewDialogsOptions {
  session: DevtoolsSession
  mainFrameId: string
  watch: Pick<ViewStateWatch, 'change'>
  /** Answers false where nobody sees it. */
  show(dialog: Dialog | null): boolean
  complain(error: unknown): void
}

export function createViewDialogs({ session, mainFrameId, watch, show, complain }: ViewDialogsOptions): ViewDialogs {
  let open: { dialog: Dialog; reply(answer: DialogAnswer): void } | null = null

  function ask(dialog: Dialog, reply: (answer: DialogAnswer) => void): void {
    open = { dialog, reply }
    watch.change({ dialog: { kind: dialog.kind, message: dialog.message } })
    if (!show(dialog)) reply(DISMISSED)
  }

  function close(): void {
    open = null
    watch.change({ dialog: null })
    show(null)
  }

  /** Whoever has asked to sign in has gone. */
  function dropSignIn(): void {
    if (open?.dialog.kind === 'sign-in') open.reply(DISMISSED)
  }

  session.on('Page.javascriptDialogOpening', ({ type, message, defaultPrompt = '' }) => {
    const reply = ({ accept, text }: DialogAnswer) => {
      session.send('Page.handleJavaScriptDialog', { accept, promptText: text }).catch((error: unknown) => {
        // Whoever drives the tab may have been faster.
        if (open?.reply === reply) complain(error)
      })
    }
    // Whoever has asked for another page means it.
    if (type === 'beforeunload') return reply({ ...DISMISSED, accept: true })
    dropSignIn()
    ask({ kind: type, message, text: defaultPrompt }, reply)
  })
  session.on('Page.javascriptDialogClosed', close)
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === mainFrameId) dropSignIn()
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === mainFrameId) dropSignIn()
  })

  return {
    current: () => open?.dialog ?? null,
    answer: (answer) => open?.reply(answer),
    askToSignIn(site) {
      dropSignIn()
      return new Promise((resolve) => {
        // Its page stands still, and can't go on to another.
        if (open) return resolve(null)
        ask({ kind: 'sign-in', message: site, text: '' }, ({ accept, text, password }) => {
          close()
          resolve(accept ? { username: text, password } : null)
        })
      })
    },
  }
}

const DISMISSED: DialogAnswer = { accept: false, text: '', password: '' }
