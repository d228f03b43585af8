import type { OutputWriter } from './run-journal.ts'

/** Everything after the first text is collected for so long: more frames would only cost time. */
const COLLECT_MS = 40

/** Cuts text that comes in small pieces into frames, never within a character. What comes after the end is dropped. */
export function createOutputWriter(writeFrame: (text: string, isFinal: boolean) => void): OutputWriter {
  let collected = ''
  let lastFrameAt = -Infinity
  let timer: NodeJS.Timeout | undefined
  let failure: Error | undefined
  let hasEnded = false

  function writeCollected(): void {
    timer = undefined
    const end = /[\ud800-\udbff]$/.test(collected) ? collected.length - 1 : collected.length
    if (end === 0) return
    const text = collected.slice(0, end).toWellFormed()
    collected = collected.slice(end)
    lastFrameAt = performance.now()
    writeFrame(text, false)
  }

  function writeLater(): void {
    try {
      writeCollected()
    } catch (error) {
      // Nobody is there to hear of it before the next call.
      failure = error instanceof Error ? error : new Error(String(error))
    }
  }

  function throwFailure(): void {
    if (failure) throw failure
  }

  return {
    write(text) {
      throwFailure()
      if (hasEnded) return
      collected += text
      if (timer) return
      const wait = lastFrameAt + COLLECT_MS - performance.now()
      if (wait <= 0) writeCollected()
      else timer = setTimeout(writeLater, wait)
    },

    end() {
      if (hasEnded) return
      hasEnded = true
      clearTimeout(timer)
      throwFailure()
      const hasText = lastFrameAt > -Infinity || collected !== ''
      if (hasText) writeFrame(collected.toWellFormed(), true)
    },
  }
}
