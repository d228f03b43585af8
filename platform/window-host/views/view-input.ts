/*
 * Queues the user's input for a tab and sends it to the engine one item at a time. The returned
 * function puts an input into `waiting`, or merges it with the last one there, and starts `work`
 * unless it is running; `work` then takes items out until none is left. Events go out through
 * `taken`, which stops waiting after a while, so that a silent engine can't block the queue. A
 * mouse move also asks the tab for its cursor, which is reported when it has changed.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { ViewInput } from '../in-page/wire.ts'

export interface ViewInputOptions {
  session: DevtoolsSession
  /** The pointer's new shape. */
  cursorChanged(cursor: string): void
  writeClipboardText(text: string): Promise<void>
  complain(error: unknown): void
}

/**
 * Does in a tab what the user does on its picture, one after the other. Moves and turns of the wheel that come while
 * another event is under way become one: the tab would otherwise run after the user.
 */
export function createViewInput(options: ViewInputOptions): (input: ViewInput) => void {
  const { session, cursorChanged, writeClipboardText, complain } = options
  const waiting: ViewInput[] = []
  let isBusy = false
  let cursor = ''

  async function work(): Promise<void> {
    isBusy = true
    // An input leaves the queue before it is performed, so later ones can't be merged into it. A
    // failure is only reported: if it ended the loop, `isBusy` would stay true and nothing would
    // be sent again.
    for (let input = waiting.shift(); input; input = waiting.shift()) await perform(input).catch(complain)
    isBusy = false
  }

  async function perform(input: ViewInput): Promise<void> {
    switch (input.kind) {
      case 'mouse': {
        const { type, x, y, buttons, clicks, modifiers } = input
        // A number that `BUTTONS` lacks falls back to what is held down: `buttons` 1 gives `left`,
        // 2 gives `none`.
        const button = BUTTONS[input.button] ?? (buttons & 1 ? 'left' : 'none')
        const details = { type, x, y, button, buttons, clickCount: clicks, modifiers } as const
        await taken(session.send('Input.dispatchMouseEvent', details))
        if (type === 'mouseMoved') await readCursor(x, y)
        return
      }
      case 'wheel': {
        const { x, y, deltaX, deltaY, modifiers } = input
        const details = { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers } as const
        await taken(session.send('Input.dispatchMouseEvent', details))
        return
      }
      case 'key': {
        const { isDown, key, code, keyCode, text, repeat, modifiers } = input
        const pressed = session.send('Input.dispatchKeyEvent', {
          type: isDown ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp',
          key,
          code,
          text: text || undefined,
          windowsVirtualKeyCode: keyCode,
          nativeVirtualKeyCode: keyCode,
          autoRepeat: repeat,
          modifiers,
        })
        await taken(pressed)
        return
      }
      case 'composition': {
        // Start and end are the same, which puts the caret behind the composed text: 2 and 2 for
        // two characters.
        const end = input.text.length
        const details = { text: input.text, selectionStart: end, selectionEnd: end }
        await taken(session.send('Input.imeSetComposition', details))
        return
      }
      case 'text':
        await taken(session.send('Input.insertText', { text: input.text }))
        return
      case 'copy':
        await copy(input.cuts)
        return
      // Answered by the view itself: whatever waits here may wait for that.
      case 'dialog':
    }
  }

  async function copy(cuts: boolean): Promise<void> {
    const { result } = await session.send('Runtime.evaluate', { expression: SELECTION, returnByValue: true })
    const text = String(result.value ?? '')
    if (!text) return
    // Must come before the cut: if the clipboard can't be written, the error skips the deletion
    // and the selection stays in the page.
    await writeClipboardText(text)
    if (cuts) await taken(session.send('Input.insertText', { text: '' }))
  }

  async function readCursor(x: number, y: number): Promise<void> {
    // `cursorAt` is source text, so it is wrapped in parentheses and called within the tab;
    // `Number` lets nothing but numbers into that code.
    const expression = `(${cursorAt})(${Number(x)}, ${Number(y)})`
    const { result } = await session.send('Runtime.evaluate', { expression, returnByValue: true })
    const next = /^[a-z-]+$/.test(String(result.value)) ? String(result.value) : 'default'
    if (next !== cursor) cursorChanged(next)
    cursor = next
  }

  return (input) => {
    // Only the last waiting input is a candidate, which keeps the order: wheel, press, wheel stay
    // three events.
    const last = waiting.at(-1)
    if (input.kind === 'wheel' && last?.kind === 'wheel') {
      // Place and modifiers come from the newer turn, the distances add up: 100 and then 50 are
      // sent as 150.
      waiting[waiting.length - 1] = {
        ...input,
        deltaX: last.deltaX + input.deltaX,
        deltaY: last.deltaY + input.deltaY,
      }
    } else if (isMove(input) && last && isMove(last)) {
      waiting[waiting.length - 1] = input
    } else {
      waiting.push(input)
    }
    if (!isBusy) void work()
  }
}

/** The engine never answers for what is done in a frame whose new document it has yet to draw. */
const MAX_SILENCE_MS = 300

async function taken(event: Promise<unknown>): Promise<void> {
  // An error that comes in time is passed on to `perform`; one that comes after the delay is
  // swallowed by the settled race. The timer doesn't keep the process alive.
  await Promise.race([event, delay(MAX_SILENCE_MS, undefined, { ref: false })])
}

const BUTTONS: Record<number, 'left' | 'middle' | 'right' | 'back' | 'forward'> = {
  0: 'left',
  1: 'middle',
  2: 'right',
  3: 'back',
  4: 'forward',
}

function isMove(input: ViewInput): boolean {
  return input.kind === 'mouse' && input.type === 'mouseMoved'
}

const SELECTION = `(() => {
  const field = document.activeElement
  if (typeof field?.selectionStart !== 'number' || field.type === 'password') return String(getSelection())
  return field.value.slice(field.selectionStart, field.selectionEnd)
})()`

/** As text in the tab. Where the site names no shape, the engine itself would choose one of these. */
const cursorAt = `(x, y) => {
  const element = document.elementFromPoint(x, y)
  if (!element) return 'default'
  const { cursor } = getComputedStyle(element)
  if (cursor !== 'auto') return cursor.split(',').at(-1).trim()
  if (element.closest('a[href]')) return 'pointer'
  if (element.closest('input:not([type=checkbox], [type=radio], [type=button], [type=submit]), textarea, [contenteditable]')) return 'text'
  const range = document.caretPositionFromPoint?.(x, y)
  return range?.offsetNode?.nodeType === 3 && range.offsetNode.parentElement === element ? 'text' : 'default'
}`
