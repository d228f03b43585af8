import x11, { type Client, type Display, type Done } from 'x11'

export interface XConnection {
  client: Client
  display: Display
  root: number
  /** One question to the display. It fails with the display's own error, or because the connection has ended. */
  ask<Answer>(question: (done: Done<Answer>) => void): Promise<Answer>
  /** The number that the display has given this name. */
  atom(name: string): Promise<number>
  /** The property's bytes; empty when it isn't set. */
  property(window: number, name: string): Promise<Buffer>
  /** Ends once the display has done all that it was told. */
  settle(): Promise<void>
  /** Hears once that the connection has ended by itself. */
  onEnd(listener: () => void): void
  close(): void
}

const MAX_PROPERTY_WORDS = 1 << 20

/** Connects to a display such as ":0". What the display refuses without having been asked a question is told aside. */
export async function connectDisplay(name: string, refused: (error: Error) => void): Promise<XConnection> {
  const waiting = new Set<(error: Error) => void>()
  const endListeners = new Set<() => void>()
  let ended: Error | null = null
  let isClosed = false

  function end(error: Error): void {
    if (ended) return
    ended = error
    for (const fail of waiting) fail(error)
    waiting.clear()
    if (!isClosed) for (const listener of endListeners) listener()
  }

  const display = await new Promise<Display>((resolve, reject) => {
    waiting.add(reject)
    const client = x11.createClient({ display: name, shm: false }, (error, opened) => {
      waiting.delete(reject)
      if (error) reject(error)
      else resolve(opened)
    })
    client.on('error', (error) => {
      // What the display refuses carries a number. Anything else is the end of the connection.
      if ('error' in error) refused(error)
      else end(error)
    })
    client.on('end', () => end(new Error(`The display ${name} has ended`)))
  })
  const { client } = display

  const ask = <Answer>(question: (done: Done<Answer>) => void): Promise<Answer> =>
    new Promise((resolve, reject) => {
      if (ended) return reject(ended)
      waiting.add(reject)
      question((error, answer) => {
        waiting.delete(reject)
        if (error) reject(error)
        else resolve(answer)
        return true
      })
    })
  const atom = (text: string) => ask<number>((done) => client.InternAtom(false, text, done))

  return {
    client,
    display,
    root: display.screen[0]!.root,
    ask,
    atom,
    async property(window, text) {
      const name = await atom(text)
      const { data } = await ask<{ data: Buffer }>((done) =>
        client.GetProperty(0, window, name, 0, 0, MAX_PROPERTY_WORDS, done),
      )
      return data
    },
    settle: async () => void (await ask((done) => client.GetInputFocus(done))),
    onEnd: (listener) => void endListeners.add(listener),
    close() {
      if (isClosed) return
      isClosed = true
      if (!ended) client.terminate()
      end(new Error('The connection to the display was closed'))
    },
  }
}

/** The 32-bit numbers of a property. */
export function numbersOf(property: Buffer): number[] {
  return Array.from({ length: Math.floor(property.length / 4) }, (_, index) => property.readUInt32LE(index * 4))
}
