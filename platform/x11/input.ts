/*
 * Turns wishes for pointer and keyboard into fake events of the XTest extension. Each press is
 * noted in a shared map together with its release, so that whatever is still down can be let go at
 * any moment. For typing and hotkeys the keyboard is read first, and characters it lacks are lent
 * unused codes just as long as they are needed. Stopping sets a flag that makes every further
 * press or motion throw, which ends work under way. The methods share this state and don't wait
 * for each other, so callers run them one after another.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { XConnection } from './connection.ts'
import { CAPS_LOCK, keysymOf, keysymsOfHotkey, SHIFT } from './keys.ts'

/** Plays pointer and keyboard. Points count in pixels. */
export interface XInput {
  move(point: Point): Promise<void>
  click(point: Point, button: Button, times?: number): Promise<void>
  drag(from: Point, to: Point): Promise<void>
  /** By so many pixels; down and to the right count upwards. */
  scroll(point: Point | null, deltaX: number, deltaY: number): Promise<void>
  /** Exactly this text, whatever the keyboard looks like. */
  type(text: string): Promise<void>
  /** Such as "Ctrl+Shift+S". */
  hotkey(keys: string): Promise<void>
  /** Lets go of all keys and buttons, and gives the keyboard back as it was. What is under way fails. */
  release(): Promise<void>
}

export interface Point {
  x: number
  y: number
}

export type Button = 'left' | 'middle' | 'right'

interface Keyboard {
  keys: Map<number, { code: number; shift: boolean }>
  /** Codes that no key uses. */
  free: number[]
  /** The code of Caps Lock while it is on. */
  capsLock: number | null
}

interface XTest {
  FakeInput(kind: number, detail: number, time: number, window: number, x: number, y: number): void
}

const KEY_PRESS = 2
const KEY_RELEASE = 3
const BUTTON_PRESS = 4
const BUTTON_RELEASE = 5
const MOTION = 6
const BUTTONS: Record<Button, number> = { left: 1, middle: 2, right: 3 }
/**
 * Core X11 knows the wheel as buttons: one notch is a press and a release of one of these.
 */
const WHEEL = { up: 4, down: 5, left: 6, right: 7 }
const WHEEL_STEP = 100
const MAX_WHEEL_STEPS = 100
/** Programs learn of a changed keyboard in their own time. */
const KEYBOARD_MS = 100
/** Busy ones also read keys late: until then those must mean what was typed. */
const READING_MS = 300
const DRAG_STEPS = 12
const DRAG_STEP_MS = 15
const CAPS_IS_ON = 2

export async function openInput(connection: XConnection): Promise<XInput> {
  const { ask, client, display, root } = connection
  const xtest = await ask<XTest>((done) => client.require('xtest', done))
  const held = new Map<string, () => void>()
  const lent = new Set<number>()
  let isReleased = false

  function fake(kind: number, detail: number, { x, y }: Point = { x: 0, y: 0 }): void {
    if (isReleased) throw new Error('The input was stopped')
    // A motion needs the root window, from whose corner the point counts; keys and buttons go
    // without one.
    xtest.FakeInput(kind, detail, 0, kind === MOTION ? root : 0, Math.round(x), Math.round(y))
  }
  function press(kind: typeof KEY_PRESS | typeof BUTTON_PRESS, detail: number): void {
    fake(kind, detail)
    const release = kind === KEY_PRESS ? KEY_RELEASE : BUTTON_RELEASE
    // This goes past fake(), which throws once the input is stopped, while release() still has to
    // let go of everything noted here.
    held.set(`${kind} ${detail}`, () => xtest.FakeInput(release, detail, 0, 0, 0, 0))
  }
  function letGo(kind: typeof KEY_PRESS | typeof BUTTON_PRESS, detail: number): void {
    held.get(`${kind} ${detail}`)?.()
    held.delete(`${kind} ${detail}`)
  }
  function tap(kind: typeof KEY_PRESS | typeof BUTTON_PRESS, detail: number): void {
    press(kind, detail)
    letGo(kind, detail)
  }

  /** Runs with a keyboard that has all these keys: what it lacks is put on codes that no key uses. */
  async function withKeys(keysyms: number[], use: (keyboard: Keyboard) => Promise<void>): Promise<void> {
    const keyboard = await readKeyboard(connection)
    const missing = [...new Set(keysyms)].filter((keysym) => !keyboard.keys.has(keysym))
    if (missing.length > keyboard.free.length) throw new Error('The keyboard has no free key for this')
    missing.forEach((keysym, index) => {
      const code = keyboard.free[index]!
      // Noted before the change is sent, so that giveBack() finds each code that was touched, even
      // if a later step fails.
      lent.add(code)
      // In both columns: with one, the display makes capitals of them by its own rules.
      client.ChangeKeyboardMapping(code, 2, [keysym, keysym])
      keyboard.keys.set(keysym, { code, shift: false })
    })
    try {
      if (missing.length > 0) await settleKeyboard(KEYBOARD_MS)
      await use(keyboard)
      if (missing.length > 0) await settleKeyboard(READING_MS)
    } finally {
      giveBack()
    }
    await connection.settle()
  }
  async function settleKeyboard(ms: number): Promise<void> {
    await connection.settle()
    await delay(ms)
  }
  function giveBack(): void {
    // Zeros in all columns are what readKeyboard() takes for a free code, so the next part of a
    // text can use it again.
    for (const code of lent) client.ChangeKeyboardMapping(code, 2, [0, 0])
    lent.clear()
  }

  async function move(point: Point): Promise<void> {
    fake(MOTION, 0, point)
    await connection.settle()
  }

  return {
    move,
    async click(point, button, times = 1) {
      await move(point)
      for (let count = 0; count < times; count++) tap(BUTTON_PRESS, BUTTONS[button])
      await connection.settle()
    },
    async drag(from, to) {
      await move(from)
      press(BUTTON_PRESS, BUTTONS.left)
      // Programs take a leap for a click.
      for (let step = 1; step <= DRAG_STEPS; step++) {
        await delay(DRAG_STEP_MS)
        const part = step / DRAG_STEPS
        // From x = 0 to x = 120 each step moves 10 pixels. In the last one the share is exactly 1,
        // so the button goes up at the target itself.
        await move({ x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part })
      }
      letGo(BUTTON_PRESS, BUTTONS.left)
      await connection.settle()
    },
    async scroll(point, deltaX, deltaY) {
      if (point) await move(point)
      const turn = (delta: number, back: number, on: number) => {
        // Each started 100 pixels are one notch: 250 gives 3, 20 gives 1, 0 gives none, and beyond
        // 10000 it stays at 100.
        const steps = Math.min(MAX_WHEEL_STEPS, Math.ceil(Math.abs(delta) / WHEEL_STEP))
        for (let step = 0; step < steps; step++) tap(BUTTON_PRESS, delta < 0 ? back : on)
      }
      turn(deltaY, WHEEL.up, WHEEL.down)
      turn(deltaX, WHEEL.left, WHEEL.right)
      await connection.settle()
    },
    async type(text) {
      // Array.from splits by code points, so a character outside the basic plane stays whole. A
      // Windows line end becomes one Enter, not two.
      const characters = Array.from(text.replaceAll('\r\n', '\n'), keysymOf)
      const { keys, free, capsLock } = await readKeyboard(connection)
      // Caps Lock would turn the case of the letters, so it is switched off here and on again at
      // the end.
      if (capsLock) tap(KEY_PRESS, capsLock)
      try {
        for (const part of splitByKeys(characters, keys, free.length)) {
          await withKeys([...part, SHIFT], async (keyboard) => {
            for (const keysym of part) {
              const { code, shift } = keyboard.keys.get(keysym)!
              const shiftCode = keyboard.keys.get(SHIFT)!.code
              if (shift) press(KEY_PRESS, shiftCode)
              tap(KEY_PRESS, code)
              if (shift) letGo(KEY_PRESS, shiftCode)
            }
            await connection.settle()
          })
        }
      } finally {
        // Once stopped, a tap would throw here and hide the error that ended the typing.
        if (capsLock && !isReleased) tap(KEY_PRESS, capsLock)
      }
      await connection.settle()
    },
    async hotkey(text) {
      const keysyms = keysymsOfHotkey(text)
      if (!keysyms) throw new Error(`There is no such key: ${text}`)
      await withKeys([...keysyms, SHIFT], async ({ keys }) => {
        const codes = keysyms.flatMap((keysym) => {
          const { code, shift } = keys.get(keysym)!
          return shift ? [keys.get(SHIFT)!.code, code] : [code]
        })
        // A character that needs Shift brings it along, so with "Shift+Plus" it can occur twice.
        // The set keeps its first place, and it goes down before the character.
        const pressed = [...new Set(codes)]
        for (const code of pressed) press(KEY_PRESS, code)
        for (const code of pressed.toReversed()) letGo(KEY_PRESS, code)
      })
    },
    async release() {
      // Set first, so that nothing new is pressed after the held keys and buttons are let go.
      isReleased = true
      for (const letItGo of held.values()) letItGo()
      held.clear()
      giveBack()
      await connection.settle()
    },
  }

  async function readKeyboard({ ask: askDisplay }: XConnection): Promise<Keyboard> {
    const first = display.min_keycode
    const rows = await askDisplay<number[][]>((done) =>
      client.GetKeyboardMapping(first, display.max_keycode - first + 1, done),
    )
    // Bit 1 of the mask is Caps Lock, bits 13 and 14 number the layout, and each layout takes two
    // columns: 0x2002 means Caps Lock on and a layout that starts at column 2.
    const { keyMask } = await askDisplay<{ keyMask: number }>((done) => client.QueryPointer(root, done))
    // Of several layouts only the one in use counts.
    const column = ((keyMask >> 13) & 3) * 2
    const keys: Keyboard['keys'] = new Map()
    const free: number[] = []
    rows.forEach((row, index) => {
      const code = first + index
      if (row.every((keysym) => keysym === 0)) free.push(code)
      // A key with nothing in the current layout counts with its first one.
      const start = row[column] ? column : 0
      for (const shift of [false, true]) {
        const keysym = row[start + Number(shift)]
        const known = keysym ? keys.get(keysym) : null
        // The first code found for a character stays, unless a later one gives it without Shift.
        if (keysym && (!known || (known.shift && !shift))) keys.set(keysym, { code, shift })
      }
    })
    return { keys, free, capsLock: keyMask & CAPS_IS_ON ? (keys.get(CAPS_LOCK)?.code ?? null) : null }
  }
}

/** Parts that need no more new keys than there is room for. */
export function splitByKeys(keysyms: number[], known: { has(keysym: number): boolean }, room: number): number[][] {
  const parts: number[][] = []
  let part: number[] = []
  let added = new Set<number>()
  for (const keysym of keysyms) {
    if (!known.has(keysym) && !added.has(keysym)) {
      // With room for 2 and none known, a, b, c, a becomes [a, b] and [c, a]. The length check
      // avoids an empty part when there is no room at all; withKeys() then refuses the missing
      // key.
      if (added.size >= room && part.length > 0) {
        parts.push(part)
        part = []
        added = new Set()
      }
      added.add(keysym)
    }
    part.push(keysym)
  }
  if (part.length > 0) parts.push(part)
  return parts
}
