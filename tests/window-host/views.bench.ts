/*
 * Measures a website shown inside a window's page in three ways: how fast it draws while
 * scrolling, how much it slows calls over the bridge, and how soon a typed letter is seen. One
 * host serves all of them, and the same long page runs in a window of its own as the yardstick for
 * drawing. Counters live in the pages as globals, and the functions below read them through the
 * engine. Scrolling is switched by a flag in the site, so each run sets the state it needs.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { HostPage, HostWindow, WebView } from '../../shell/host/desktop-host.ts'
import type { Measure } from '../../scripts/bench/harness.ts'
import { playUser, startTestHost } from './test-host.ts'

/** Scrolls while it is told to. Each letter that is typed gives the page its other colour. */
const SITE = `<!doctype html><title>Long</title><style>body { margin: 0; background: red } .typed { background: blue }</style>
  <input autofocus style="position: fixed; inset: 0 auto auto 40px" oninput="document.body.classList.toggle('typed')">
  <script>
    document.body.insertAdjacentHTML('beforeend', '<p>A paragraph of a long page, with some words in it.</p>'.repeat(2000))
    globalThis.frames = 0
    const step = () => {
      frames += 1
      if (globalThis.isScrolling) scrollTo(0, (frames * 12) % 40000)
      requestAnimationFrame(step)
    }
    requestAnimationFrame(step)
  </script>`

/** Within the window's page, beside its scripts: counts the pictures that are drawn, and sees how a key changes them. */
const WATCH_PICTURES = `(() => {
  const { drawImage } = CanvasRenderingContext2D.prototype
  globalThis.pictures = 0
  let colour = 0
  let frames = 0
  let pressed = null
  const count = () => requestAnimationFrame(() => { frames += 1; count() })
  count()
  addEventListener('keydown', () => (pressed = frames), true)
  CanvasRenderingContext2D.prototype.drawImage = function (...picture) {
    drawImage.apply(this, picture)
    pictures += 1
    const [red] = this.getImageData(4, 4, 1, 1).data
    if (Math.abs(red - colour) < 100) return
    colour = red
    if (pressed !== null) globalThis.framesToLetter = frames - pressed
    pressed = null
  }
})()`

const PLACE = { x: 0, y: 0, width: 800, height: 600 }
const SPELL_MS = 1000
const FRAME_MS = 1000 / 60

/** What a website beside a conversation costs, and how quickly it answers. */
export default async function (measure: Measure) {
  // Every path gets the same site, so the view sees a real website from the network while the
  // window of its own loads it from the application's scheme.
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end(SITE)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const host = await startTestHost({ '/': '<title>App</title>', '/long': SITE })
  host.messages.handle('ping', (_event, value) => value)
  const window = await host.open('quillstead://app/')
  const view = await host.views.open({ privateProfile: 'bench', downloads: '' })
  await view.navigate(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  // The counter has to be in place before the view is shown, as it works by replacing `drawImage`
  // and can't count earlier pictures.
  await aside(window, WATCH_PICTURES)
  await view.show(window.page, PLACE)
  const alone = await host.open('quillstead://app/long')
  await alone.page.evaluate('void (isScrolling = true)')

  await measure({
    name: 'A frame of a website that scrolls in the page',
    async run() {
      await scroll(view, true)
      return timePerStep(() => aside<number>(window, 'pictures'))
    },
    peer: {
      name: 'the same page in a window of its own',
      run: () => timePerStep(() => alone.page.evaluate<number>('frames')),
    },
    rounds: 7,
    // At least 0.3 of its frames.
    limit: { ratio: 1 / 0.3 },
  })
  // Its endless scrolling would otherwise burden the measurements that follow.
  alone.destroy()
  await measure({
    name: 'A call over the bridge while a website scrolls (p95)',
    // Both runs make the same calls in the same window, and differ only in whether the site
    // scrolls. Each sets the flag itself, so neither depends on which ran before.
    async run() {
      await scroll(view, true)
      return slowCall(window.page)
    },
    peer: {
      name: 'in peace',
      async run() {
        await scroll(view, false)
        return slowCall(window.page)
      },
    },
    limit: { ratio: 4 },
  })
  await scroll(view, false)
  const user = await playUser(window)
  // The field starts 40 pixels from the left, so this click lands in it and gives it the keyboard.
  // The pixel at 4, 4 stays free to show the background.
  await user.click(60, 10)
  await measure({
    name: 'From a key to its letter in a website (p95), as frames last on a calm machine',
    // Counted in frames and then converted, so 3 frames become 50 ms however long they really
    // took. The limit of 8 frames is about 133 ms.
    run: async () => highOf(await lettersOf(window, user)) * FRAME_MS,
    rounds: 3,
    limit: { longest: 8 * FRAME_MS },
  })
  await host.close()
  server.close()
}

/**
 * Evaluates beside the page's own scripts, where the counters of WATCH_PICTURES live. `Value` is
 * the caller's word and isn't checked.
 */
async function aside<Value>({ page }: HostWindow, expression: string): Promise<Value> {
  const { result } = await (page as AsidePage).evaluateAside(expression)
  return result.value as Value
}

/** The contract of windows doesn't reach beside a page's scripts. */
interface AsidePage extends HostPage {
  evaluateAside(expression: string): Promise<{ result: { value?: unknown } }>
}

async function scroll(view: WebView, isScrolling: boolean): Promise<void> {
  await view.devtools('Runtime.evaluate', { expression: `void (isScrolling = ${isScrolling})` })
}

/**
 * Answers milliseconds per step, so less is better: 60 steps in a second give about 16.7, and 18
 * steps, which is 0.3 of them, give 55.6. With no step at all the division yields Infinity.
 */
async function timePerStep(count: () => Promise<number>): Promise<number> {
  // The order matters: the clock starts after the first count has come back, and is read again
  // after the second.
  const [first, start] = [await count(), performance.now()]
  await new Promise((resolve) => setTimeout(resolve, SPELL_MS))
  const steps = (await count()) - first
  return (performance.now() - start) / steps
}

async function slowCall(page: HostPage): Promise<number> {
  // The clock runs within the page, so the way of this evaluation itself isn't counted. The 100
  // calls go one after another.
  const times = await page.evaluate<number[]>(`(async () => {
    const times = []
    for (let count = 0; count < 100; count += 1) {
      const start = performance.now()
      await bridge.invoke('ping', count)
      times.push(performance.now() - start)
    }
    return times
  })()`)
  return highOf(times)
}

async function lettersOf(window: HostWindow, { session }: Awaited<ReturnType<typeof playUser>>): Promise<number[]> {
  const frames: number[] = []
  while (frames.length < 20) {
    // Cleared before the key goes out, or the loop below would take the result of the letter
    // before.
    await aside(window, 'void (globalThis.framesToLetter = null)')
    // Each letter toggles the background between red and blue, so the red part jumps between 255
    // and 0, far beyond the 100 that the watcher asks for.
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a', windowsVirtualKeyCode: 65 })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'a', windowsVirtualKeyCode: 65 })
    let seen: number | null = null
    while (seen === null) seen = await aside<number | null>(window, 'framesToLetter')
    frames.push(seen)
  }
  return frames
}

/** What 19 of 20 stay below. */
function highOf(values: number[]): number {
  // Of 20 values this takes index 18, the second largest, and of 100 it takes index 94. `toSorted`
  // leaves the given array as it is; an empty one would give undefined.
  return values.toSorted((one, other) => one - other)[Math.ceil(values.length * 0.95) - 1]!
}
