import { createInterface, type Interface } from 'node:readline/promises'
import { withVisibleControls } from '../../packages/types/src/visible-text.ts'

/** Where the user reads and types. */
export interface Terminal extends Disposable {
  /** With marks for what would erase, colour or move other text. */
  print(text: string): void
  /** Answers a line, or null when nobody is there to type one, or stops. */
  ask(question: string): Promise<string | null>
  /** Aborted by Ctrl+C. Pressed again, that ends the program. */
  readonly stopped: AbortSignal
}

/** One press reaches this process more than once: from the terminal, and from the process that started it. */
const SAME_PRESS_MS = 500

export function openTerminal(): Terminal {
  let lines: Interface | undefined
  const stop = new AbortController()
  let firstPressAt: number | undefined

  function press(): void {
    const now = performance.now()
    firstPressAt ??= now
    if (now === firstPressAt) stop.abort()
    else if (now - firstPressAt > SAME_PRESS_MS) process.exit(130)
  }

  process.on('SIGINT', press)
  return {
    print: (text) => void process.stdout.write(withVisibleControls(text)),

    ask(question) {
      // Whoever reads keeps Ctrl+C to itself.
      lines ??= createInterface({ input: process.stdin, output: process.stdout }).on('SIGINT', press)
      return new Promise((resolve) => {
        lines!.once('close', () => resolve(null))
        lines!.question(question, { signal: stop.signal }).then(resolve, () => resolve(null))
      })
    },

    stopped: stop.signal,

    [Symbol.dispose]() {
      process.off('SIGINT', press)
      lines?.close()
    },
  }
}
