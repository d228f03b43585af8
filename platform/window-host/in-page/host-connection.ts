import { createValueCodec } from './value-codec.ts'
import { SLICE_LENGTH, type FromHost, type IsolatedGlobal, type ToHost } from './wire.ts'

export interface HostConnection {
  /** Fails when a value in the message cannot leave the page. */
  tell(message: ToHost): void
}

/** The isolated world's end of the road to the shell. */
export function connectHost(receive: (message: FromHost) => void): HostConnection {
  const codec = createValueCodec({
    encode: (bytes) => bytes.toBase64(),
    decode: (text) => Uint8Array.fromBase64(text),
  })
  const global = globalThis as unknown as IsolatedGlobal
  const { toHost } = global
  const incoming = new Map<number, string>()
  const outgoing = new Map<number, string>()
  let lastId = 0
  let isLeaving = false

  global.fromHost = (text) => receive(codec.parse(text) as FromHost)
  global.fromHostSlice = (id, slice, isLast) => {
    const text = (incoming.get(id) ?? '') + slice
    if (isLast) {
      incoming.delete(id)
      receive(codec.parse(text) as FromHost)
    } else {
      incoming.set(id, text)
    }
  }
  global.fetchSlice = (id, index) => {
    const text = outgoing.get(id) ?? ''
    const end = (index + 1) * SLICE_LENGTH
    if (end >= text.length) outgoing.delete(id)
    return text.slice(index * SLICE_LENGTH, end)
  }

  // Before the page's own listeners, which may still have something to save.
  window.addEventListener('pagehide', () => {
    isLeaving = true
    for (const [id, text] of outgoing) toHost(codec.stringify(['whole', id, text] satisfies ToHost))
  })
  window.addEventListener('pageshow', () => void (isLeaving = false))

  return {
    tell(message) {
      const text = codec.stringify(message)
      if (text.length <= SLICE_LENGTH || isLeaving) return toHost(text)
      const id = ++lastId
      outgoing.set(id, text)
      toHost(codec.stringify(['long', id, Math.ceil(text.length / SLICE_LENGTH)] satisfies ToHost))
    },
  }
}
