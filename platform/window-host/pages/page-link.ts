import type { DevtoolsSession } from '../devtools/session.ts'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import { createValueCodec } from '../in-page/value-codec.ts'
import { FROM_HOST, ISOLATED_WORLD, TO_HOST, type FromHost, type ToHost } from '../in-page/wire.ts'

/** One main-frame document; whatever it asked for is answered to it alone. */
export interface PageDocument {
  url: string
  post(message: FromHost): void
}

export interface PageLink {
  /** The document in the page's main frame, once it has reported itself. */
  document(): PageDocument | null
}

export interface PageLinkDependencies {
  isolatedScript: string
  receive(document: PageDocument, message: ToHost): void
  log: Pick<Console, 'warn'>
}

/**
 * The road between the shell and the isolated world of a page's main frame. Nothing is awaited here: the page stands
 * still until its session is told to go on, and an opener with it.
 */
export function linkPage(session: DevtoolsSession, mainFrameId: string, dependencies: PageLinkDependencies): PageLink {
  const { receive, log } = dependencies
  const complain = complainUnlessGone(log)
  /** The engine's numbers are used again by the next process, its unique ids never. */
  const contexts = new Map<number, string>()
  let current: { contextId: string; document: PageDocument } | null = null

  function openDocument(contextId: string, url: string): PageDocument {
    return {
      url,
      post(message) {
        const expression = `${FROM_HOST}(${JSON.stringify(codec.stringify(message))})`
        session.send('Runtime.evaluate', { expression, uniqueContextId: contextId, silent: true }).then(
          ({ exceptionDetails }) => {
            if (exceptionDetails) log.warn('[window-host] a page refused a message', exceptionDetails.exception?.description)
          },
          complain,
        )
      },
    }
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    const isMainFrame = (context.auxData as { frameId?: string } | undefined)?.frameId === mainFrameId
    if (isMainFrame && context.name === ISOLATED_WORLD) contexts.set(context.id, context.uniqueId)
  })
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => void contexts.delete(executionContextId))
  session.on('Runtime.executionContextsCleared', () => contexts.clear())
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const contextId = contexts.get(executionContextId)
    if (name !== TO_HOST || !contextId) return
    const message = codec.parse(payload) as ToHost
    if (message[0] === 'document') current = { contextId, document: openDocument(contextId, message[1]) }
    if (current?.contextId === contextId) receive(current.document, message)
  })

  session.send('Runtime.enable').catch(complain)
  session.send('Runtime.addBinding', { name: TO_HOST, executionContextName: ISOLATED_WORLD }).catch(complain)
  session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: dependencies.isolatedScript,
    worldName: ISOLATED_WORLD,
  }).catch(complain)

  return { document: () => current?.document ?? null }
}

const codec = createValueCodec({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text) => {
    const bytes = new Uint8Array(Buffer.byteLength(text, 'base64'))
    Buffer.from(bytes.buffer).write(text, 'base64')
    return bytes
  },
})
