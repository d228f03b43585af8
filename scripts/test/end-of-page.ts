/** A page's timers end with it. In tests they are Node's, and would go on to find the window gone. */
import { afterAll } from 'vitest'

const timers: NodeJS.Timeout[] = []
const { clearTimeout } = globalThis

globalThis.setTimeout = new Proxy(setTimeout, {
  apply(start, _self, details: Parameters<typeof setTimeout>) {
    const timer = start(...details)
    timers.push(timer)
    return timer
  },
})

afterAll(() => {
  for (const timer of timers) clearTimeout(timer)
})
