import type { KeyChord } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import {
  ISOLATED_WORLD,
  TO_HOST,
  type DocumentMessage,
  type FrameMessage,
  type FromHost,
  type ToHost,
} from '../in-page/wire.ts'
import frameWorld from '../in-page/frame-world.ts?script'
import { openDocumentChannel, type DocumentChannel } from './document-channel.ts'
import { WITHOUT_PEERS } from './without-peers.ts'

/** The document in a page's main frame. Whatever it asked for is answered to it alone. */
export interface PageDocument {
  url: string
  /** The engine's unique id of its isolated world. */
  contextId: string
  post(message: FromHost): void
}

export interface PageLinkDependencies {
  isolatedScript: string
  receive(document: PageDocument, message: DocumentMessage): void
  receiveFromFrame(message: FrameMessage): void
  /** The keys that every frame keeps for the shell. */
  chords(): KeyChord[]
  complain(error: unknown): void
}

export interface PageLink {
  /** Tells all frames, since the chords have changed. */
  tellChords(): void
}

/**
 * Connects the isolated worlds of a session's frames with the shell. Without a main frame (null) the session is that of
 * a frame in a process of its own. Nothing is awaited: the page stands still until it is told to go on, and an opener
 * or a parent with it.
 */
export function linkPage(
  session: DevtoolsSession,
  mainFrameId: string | null,
  { isolatedScript, receive, receiveFromFrame, chords, complain }: PageLinkDependencies,
): PageLink {
  /** By the engine's numbers, which the page's next process uses again; the unique ids within are never reused. */
  const worlds = new Map<number, DocumentChannel>()
  let current: PageDocument | null = null

  function takeMessage({ contextId, post }: DocumentChannel, isMainFrame: boolean, message: ToHost): void {
    if (isFrameMessage(message)) return receiveFromFrame(message)
    if (message[0] === 'document' && isMainFrame) current = { url: message[1], contextId, post }
    if (current?.contextId === contextId) receive(current, message)
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name !== ISOLATED_WORLD) return
    const isMainFrame = (context.auxData as { frameId?: string } | undefined)?.frameId === mainFrameId
    const channel = openDocumentChannel({
      session,
      contextId: context.uniqueId,
      receive: (message) => takeMessage(channel, isMainFrame, message),
      complain,
    })
    worlds.set(context.id, channel)
    if (chords().length > 0) channel.post(['keys', chords()])
  })
  session.on('Runtime.executionContextDestroyed', ({ executionContextUniqueId }) => {
    for (const [id, { contextId }] of worlds) if (contextId === executionContextUniqueId) worlds.delete(id)
  })
  session.on('Runtime.executionContextsCleared', () => worlds.clear())
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === TO_HOST) worlds.get(executionContextId)?.take(payload)
  })

  session.send('Runtime.enable').catch(complain)
  session.send('Page.addScriptToEvaluateOnNewDocument', { source: WITHOUT_PEERS }).catch(complain)
  session.send('Page.addScriptToEvaluateOnNewDocument', { source: FRAME_SCRIPT }).catch(complain)
  session.send('Runtime.addBinding', { name: TO_HOST, executionContextName: ISOLATED_WORLD }).catch(complain)
  session
    .send('Page.addScriptToEvaluateOnNewDocument', { source: isolatedScript, worldName: ISOLATED_WORLD })
    .catch(complain)

  return {
    tellChords: () => worlds.forEach((channel) => channel.post(['keys', chords()])),
  }
}

const FRAME_SCRIPT = `(() => { ${frameWorld}\nexported.startFrameWorld() })()`

function isFrameMessage(message: ToHost): message is FrameMessage {
  return ['key', 'menu-wanted', 'navigation-wanted', 'window-wanted'].includes(message[0])
}
