/** Longer than this a page should never work without drawing. */
const MAX_WORK_MS = 8

/** Lets the page draw and hear its user in the middle of long work. Ask between any two steps. */
export class WorkPauses {
  #since = performance.now()

  /** Costs nothing as long as little time has passed. */
  async take(): Promise<void> {
    if (performance.now() - this.#since < MAX_WORK_MS) return
    await nextTask()
    this.#since = performance.now()
  }
}

/** Comes sooner than any timer, also in a page that nobody sees. */
export function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(undefined)
  })
}
