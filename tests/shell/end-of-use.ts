import { afterAll, beforeAll, onTestFinished } from 'vitest'

/** Of what is just being started for a whole file. */
let ofFile: AsyncDisposableStack | null = null

/** Ends what a test has started after that test, and what `forAllTests` starts after the last one. */
export function afterUse(end: () => unknown): void {
  const ended = async () => void (await end())
  if (ofFile) ofFile.defer(ended)
  else onTestFinished(ended)
}

/** Starts once what all tests of a file use one after the other, and answers how they get it. */
export function forAllTests<Thing>(start: () => Promise<Thing>): () => Thing {
  const ends = new AsyncDisposableStack()
  let started: { thing: Thing } | undefined
  beforeAll(async () => {
    ofFile = ends
    try {
      started = { thing: await start() }
    } finally {
      ofFile = null
    }
  })
  afterAll(() => ends.disposeAsync())
  return () => {
    if (!started) throw new Error('Only tests can use it')
    return started.thing
  }
}
