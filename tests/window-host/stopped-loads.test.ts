/*
 * Checks that a page still loads in full when its load is interrupted, by the Escape key or by the
 * engine's own command to stop. Both tests replace the scheme's answers with a handler that holds
 * chosen requests back, so that the interruption surely falls into the wait. A title set in the
 * page's load event shows that document and style have both arrived.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { playUser, startTestHost } from './test-host.ts'

/** The engine takes Escape for "stop loading", and would leave the window with what it has by then. */
test.each(['/document', '/style.css'])(
  'a page loads although Escape is pressed while it waits for %s',
  async (path) => {
    const host = await startTestHost({})
    onTestFinished(host.close)
    const asked = vi.fn()
    const pressed = Promise.withResolvers<void>()
    // Only the path under test waits for the key. The start page gets an empty answer at once, so
    // that `open` can finish.
    host.schemes.handle('quillstead', async ({ url }) => {
      const { pathname } = new URL(url)
      if (pathname === path) {
        asked()
        await pressed.promise
      }
      const headers = { 'content-type': pathname.endsWith('.css') ? 'text/css' : 'text/html' }
      return new Response(pathname === '/document' ? PAGE : '', { headers })
    })
    const window = await host.open('quillstead://app/start')
    const { press } = await playUser(window)

    const loaded = window.load('quillstead://app/document')
    await vi.waitFor(() => expect(asked).toHaveBeenCalled())
    await press('Escape')
    pressed.resolve()
    await loaded
    await vi.waitFor(async () => expect(await window.page.evaluate('document.title')).toBe('Loaded'))
    expect(window.page.isLoading()).toBe(false)
  },
)

test('a page that was stopped before it was drawn is loaded anew, however often', async () => {
  const host = await startTestHost({})
  onTestFinished(host.close)
  const asked: string[] = []
  const held = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  host.schemes.handle('quillstead', async ({ url }) => {
    const { pathname } = new URL(url)
    // By the length after this push: the first document (1) finds no entry at index -1 and passes,
    // the first style (2) waits for entry 0, the second document (3) for entry 1, and what follows
    // finds none again.
    if (['/document', '/style.css'].includes(pathname)) asked.push(pathname)
    // The first style, and then the second document.
    await held[asked.length - 2]?.promise
    const headers = { 'content-type': pathname.endsWith('.css') ? 'text/css' : 'text/html' }
    return new Response(pathname === '/document' ? PAGE : '', { headers })
  })
  const window = await host.open('quillstead://app/start')
  const { session } = await playUser(window)
  // Not awaited, since this load can't end before the loop below has let the held answers go.
  void window.load('quillstead://app/document')
  for (const [index, { resolve }] of held.entries()) {
    await vi.waitFor(() => expect(asked).toHaveLength(2 + index))
    // Stopping comes before `resolve`, so the answer is still outstanding when the load is cut
    // off.
    await session.send('Page.stopLoading')
    resolve()
  }
  await vi.waitFor(async () => expect(await window.page.evaluate('document.title')).toBe('Loaded'))
  expect(asked).toEqual(['/document', '/style.css', '/document', '/document', '/style.css'])
})

/**
 * The load event waits for the style sheet, so the title stays "Begun" as long as either answer is
 * missing.
 */
const PAGE = `<!doctype html>
<title>Begun</title>
<link rel="stylesheet" href="/style.css">
<body><script>addEventListener('load', () => { document.title = 'Loaded' })</script>`
