import { vi } from 'vitest'
import type { HostPage } from '../../shell/host/desktop-host.ts'

export interface Keyboard {
  press(key: string, modifiers?: Modifiers): Promise<void>
  type(text: string): Promise<void>
  /** Goes on with Tab, or back with Shift, to what has a name that begins so. On the way one must always see where one is. */
  tabTo(name: string, options?: { back?: boolean }): Promise<void>
  /** Goes there, and presses Enter until something comes of it: what has just appeared may refuse it. */
  choose(name: string, options?: { back?: boolean }): Promise<void>
}

interface Modifiers {
  control?: boolean
  shift?: boolean
}

const CONTROL = 2
const SHIFT = 8

/** What the engine has to know of a key that isn't a letter: its code, and what it writes. */
const KEYS: Record<string, [code: number, text?: string]> = {
  Tab: [9],
  Enter: [13, '\r'],
  ' ': [32, ' '],
  ArrowDown: [40],
  ArrowRight: [39],
  '.': [190, '.'],
}

/** Nothing on a screen should be further away. */
const MAX_TABS = 100

/** Presses real keys: the page can't tell them from those of a user. */
export function keyboardOf(page: HostPage): Keyboard {
  const send = (method: string, parameters: object) => sendInput(page, method, parameters)

  async function press(key: string, { control = false, shift = false }: Modifiers = {}) {
    const [code, text] = KEYS[key] ?? [key.toUpperCase().charCodeAt(0)]
    const modifiers = (control ? CONTROL : 0) + (shift ? SHIFT : 0)
    const pressed = { key, modifiers, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code }
    const down = text && !control ? { type: 'keyDown', text } : { type: 'rawKeyDown' }
    await send('Input.dispatchKeyEvent', { ...down, ...pressed })
    await send('Input.dispatchKeyEvent', { type: 'keyUp', ...pressed })
  }

  async function tabTo(name: string, { back = false } = {}) {
    const passed: string[] = []
    while (passed.length < MAX_TABS) {
      await press('Tab', { shift: back })
      const { label, isSeen } = await focusedIn(page)
      if (!isSeen) throw new Error(`Nobody sees where the focus is: ${label}`)
      if (label.startsWith(name)) return
      passed.push(label)
    }
    throw new Error(`No Tab leads to "${name}", only to: ${passed.join(' | ')}`)
  }

  return {
    press,
    type: (text) => send('Input.insertText', { text }),
    tabTo,
    async choose(name, options) {
      await vi.waitFor(() => tabTo(name, options))
      await vi.waitFor(async () => {
        await press('Enter')
        if ((await focusedIn(page)).label.startsWith(name)) throw new Error(`Nothing comes of "${name}"`)
      })
    },
  }
}

/**
 * Presses the mouse there, also on what no script of the page can reach. Nobody waits for the engine's answer: there is
 * none for what is pressed in a frame whose document is just being replaced.
 */
export async function clickAt(page: HostPage, x: number, y: number): Promise<void> {
  const at = { x, y, button: 'left', clickCount: 1 }
  const { session } = await (page as EnginePage).evaluateAside('0')
  for (const type of ['mousePressed', 'mouseReleased']) {
    session.send('Input.dispatchMouseEvent', { type, ...at }).catch(() => {})
  }
}

export async function sendInput(page: HostPage, method: string, parameters: object): Promise<void> {
  const { session } = await (page as EnginePage).evaluateAside('0')
  await session.send(method, parameters)
}

/** The contract of windows has no keys: only the host itself reaches the engine. */
interface EnginePage extends HostPage {
  evaluateAside(
    expression: string,
  ): Promise<{ session: { send(method: string, parameters: object): Promise<unknown> } }>
}

/** The first line of its name. Some fields are drawn by their label. */
function focusedIn(page: HostPage): Promise<{ label: string; isSeen: boolean }> {
  return page.evaluate(`(() => {
    const element = document.activeElement
    const drawn = element.labels?.[0] ?? element
    const { width, height, top, bottom } = drawn.getBoundingClientRect()
    const name = element.ariaLabel ?? drawn.innerText ?? ''
    return {
      label: name.trim().split('\\n')[0],
      isSeen: width > 1 && height > 1 && bottom > 0 && top < innerHeight,
    }
  })()`)
}
