/**
 * What belongs to a page ends with it: its timers, its listeners and all that it has shown or stored. The next test file
 * begins with an empty page, though it may have the same window.
 */
import { afterAll } from 'vitest'

type Timers = Pick<typeof globalThis, 'setTimeout' | 'clearTimeout'>

// These are Node's, and would go on to find the page gone.
const endings = [rememberTimers(globalThis)]
if (typeof document !== 'undefined') {
  // Requests and readers of files have timers of the window.
  endings.push(rememberTimers(document.defaultView as unknown as Timers))
  endings.push(rememberListeners(window), rememberListeners(document), emptyPage)
}
afterAll(async () => {
  for (const end of endings) end()
  // Whatever still waited for one of those timers would keep the next file from its databases for ever.
  if (typeof indexedDB !== 'undefined') globalThis.indexedDB = new IDBFactory()
  // Else only one test file of a process could ask for it.
  if (typeof document !== 'undefined') (await import('@vue/test-utils')).disableAutoUnmount()
})

/** Answers how to end all that start from now on. */
function rememberTimers(owner: Timers): () => void {
  const { setTimeout: start, clearTimeout: end } = owner
  const timers: NodeJS.Timeout[] = []
  owner.setTimeout = new Proxy(start, {
    apply(_start, _self, details: Parameters<typeof setTimeout>) {
      const timer = start.apply(owner, details)
      timers.push(timer)
      return timer
    },
  })
  return () => {
    owner.setTimeout = start
    for (const timer of timers) end.call(owner, timer)
  }
}

/** Answers how to remove all that are added from now on. */
function rememberListeners(target: EventTarget): () => void {
  const add = target.addEventListener
  const added: Parameters<typeof add>[] = []
  target.addEventListener = (...details: Parameters<typeof add>) => {
    added.push(details)
    add.apply(target, details)
  }
  return () => {
    target.addEventListener = add
    for (const details of added) target.removeEventListener(...details)
  }
}

function emptyPage(): void {
  localStorage.clear()
  sessionStorage.clear()
  history.replaceState(null, '', '/')
  for (const element of [document.documentElement, document.body]) {
    for (const name of element.getAttributeNames()) element.removeAttribute(name)
  }
  document.head.replaceChildren()
  document.body.replaceChildren()
}
