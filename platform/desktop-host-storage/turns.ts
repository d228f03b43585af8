import { AsyncLocalStorage } from 'node:async_hooks'
import { yieldToEventLoop } from './yield-to-event-loop.ts'

/** Carries out work one after the other, in the order in which it was asked for. */
export type TakeTurn = <Result>(work: () => Promise<Result>) => Promise<Result>

/** Work that asks for a turn within its own turn fails at once: it would wait for itself. */
export function createTurns(): TakeTurn {
  const line = {}
  let lastWork: Promise<unknown> = Promise.resolve()

  return async (work) => {
    const outer = runningTurn(turns.getStore())
    for (let turn = outer; turn; turn = runningTurn(turn.outer)) {
      if (turn.line === line) throw waitsForItself()
    }
    const result = lastWork.then(async () => {
      // While the driver works everything else stands still, so a long row of statements makes pauses.
      await yieldToEventLoop()
      const turn = { line, outer, isRunning: true }
      try {
        return await turns.run(turn, work)
      } finally {
        turn.isRunning = false
      }
    })
    lastWork = result.catch(() => {})
    return result
  }
}

/** A line of its own for each key. One in which nobody stands any more is forgotten. */
export function createTurnsByKey(): <Result>(key: string, work: () => Promise<Result>) => Promise<Result> {
  const lines = new Map<string, { takeTurn: TakeTurn; waiting: number }>()
  return async (key, work) => {
    const line = lines.get(key) ?? { takeTurn: createTurns(), waiting: 0 }
    lines.set(key, line)
    line.waiting += 1
    try {
      return await line.takeTurn(work)
    } finally {
      line.waiting -= 1
      if (line.waiting === 0) lines.delete(key)
    }
  }
}

interface Turn {
  line: object
  outer: Turn | undefined
  isRunning: boolean
}

/** The turns within which the running code stands. */
const turns = new AsyncLocalStorage<Turn>()

/** What a turn began may go on after its end. */
function runningTurn(turn: Turn | undefined): Turn | undefined {
  let running = turn
  while (running && !running.isRunning) running = running.outer
  return running
}

function waitsForItself(): Error {
  const message = 'A transaction or initialiser may only use the state that it was given: all else waits for its end'
  return Object.assign(new Error(message), { code: 'STATE_DATABASE_REENTERED' })
}
