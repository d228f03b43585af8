import type { DevtoolsSession } from '../devtools/session.ts'
import { createValueCodec } from '../in-page/value-codec.ts'
import { SLICE_LENGTH, type FromHost, type IsolatedGlobal, type ToHost } from '../in-page/wire.ts'

/**
 * The channel to and from one document. Messages arrive in the order in which they were sent, in both directions; only a
 * long answer may be overtaken, since whoever waits for it knows it by its number.
 */
export interface DocumentChannel {
  readonly contextId: string
  /** Fails when a value in the message cannot leave the shell. */
  post(message: FromHost): void
  /** Takes what the document's binding was called with. */
  take(payload: string): void
}

export interface DocumentChannelDependencies {
  session: DevtoolsSession
  /** The engine's unique id of the document's isolated world. */
  contextId: string
  receive(message: ToHost): void
  complain(error: unknown): void
}

export function openDocumentChannel({
  session,
  contextId,
  receive,
  complain,
}: DocumentChannelDependencies): DocumentChannel {
  const sending = createLane(complain)
  const receiving = createLane(complain)
  /** Of a document that has gone, or is about to. */
  const wholeTexts = new Map<number, string>()
  let lastId = 0

  /**
   * A function of the isolated world. Not by an expression that holds the arguments: the engine would compile each one,
   * which takes longer than all the rest.
   */
  async function call(name: keyof IsolatedGlobal, ...args: (string | number | boolean)[]): Promise<unknown> {
    const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: name,
      arguments: args.map((value) => ({ value })),
      uniqueContextId: contextId,
      returnByValue: true,
      silent: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async function sendSlices(text: string): Promise<void> {
    const id = ++lastId
    for (let start = 0; start < text.length; start += SLICE_LENGTH) {
      const isLast = start + SLICE_LENGTH >= text.length
      await call('fromHostSlice', id, text.slice(start, start + SLICE_LENGTH), isLast)
    }
  }

  async function fetchSlices(id: number, count: number): Promise<void> {
    let text = ''
    try {
      for (let index = 0; index < count; index += 1) text += String(await call('fetchSlice', id, index))
    } catch (error) {
      text = wholeTexts.get(id) ?? ''
      if (!text) throw error
    }
    receive(codec.parse(text) as ToHost)
  }

  return {
    contextId,
    post(message) {
      const text = codec.stringify(message)
      if (text.length <= SLICE_LENGTH) sending.run(() => void call('fromHost', text).catch(complain))
      else if (message[0] === 'answer') void sendSlices(text).catch(complain)
      else sending.run(() => sendSlices(text))
    },
    take(payload) {
      const message = codec.parse(payload) as ToHost
      if (message[0] === 'whole') wholeTexts.set(message[1], message[2])
      else if (message[0] === 'long') receiving.run(() => fetchSlices(message[1], message[2]))
      else receiving.run(() => receive(message))
    },
  }
}

interface Lane {
  /** At once when nothing is under way, else after everything that came before. */
  run(step: () => void | Promise<void>): void
}

function createLane(complain: (error: unknown) => void): Lane {
  let waiting: (() => void | Promise<void>)[] | null = null

  async function finish(first: Promise<void>): Promise<void> {
    waiting = []
    await first.catch(complain)
    for (let step = waiting.shift(); step; step = waiting.shift()) {
      try {
        await step()
      } catch (error) {
        complain(error)
      }
    }
    waiting = null
  }

  return {
    run(step) {
      if (waiting) return void waiting.push(step)
      const underWay = step()
      if (underWay) void finish(underWay)
    },
  }
}

const codec = createValueCodec({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text) => {
    const bytes = new Uint8Array(Buffer.byteLength(text, 'base64'))
    Buffer.from(bytes.buffer).write(text, 'base64')
    return bytes
  },
})
