/** Runs the operation once every earlier one for the same file has come to its end, whether well or badly. */
export type QueuePerFile = <Result>(filePath: string, operation: () => Promise<Result>) => Promise<Result>

/** Of a failed operation its own caller hears; whoever waited behind it can be told too. */
export function createQueuePerFile(onEarlierFailure: (error: unknown) => void = () => {}): QueuePerFile {
  const lastOf = new Map<string, Promise<unknown>>()

  return async (filePath, operation) => {
    const previous = lastOf.get(filePath)?.catch(onEarlierFailure)
    const own = (async () => {
      await previous
      return operation()
    })()
    lastOf.set(filePath, own)
    try {
      return await own
    } finally {
      if (lastOf.get(filePath) === own) lastOf.delete(filePath)
    }
  }
}
