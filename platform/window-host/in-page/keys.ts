import type { KeyChord } from '../../../shell/host/known-to-pages.ts'
import type { FrameMessage } from './wire.ts'

const IS_MAC = navigator.platform.startsWith('Mac')
/** With Command or Control the engine would open a window of the browser, look for a file, print, or save the page. */
const ENGINE_KEYS = ['n', 't', 'o', 'p', 's', ...(IS_MAC ? [] : ['h', 'j', 'u'])]

/**
 * Sees every key before the page does; those that nobody meant are left to it. Answers how to set the chords that the
 * shell wants for itself.
 */
export function watchKeys(
  tell: (message: FrameMessage) => void,
  isMeant: (event: Event) => boolean,
): (chords: KeyChord[]) => void {
  let chords: KeyChord[] = []
  /** Alt was pressed, and nothing else since. */
  let onlyAlt = false

  function keyDown(event: KeyboardEvent): void {
    if (!isMeant(event) || isEditingItem(event)) return
    onlyAlt = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !event.metaKey
    const command = IS_MAC ? event.metaKey : event.ctrlKey
    const chord = chords.findIndex(
      (wanted) => wanted.command === command && wanted.shift === event.shiftKey && isKey(event, wanted.key),
    )
    if (chord >= 0) {
      withhold(event)
      if (!event.repeat) tell(['key', chord])
    } else if (event.key === 'F10' && !event.shiftKey && !IS_MAC) {
      withhold(event)
      if (!event.repeat) tell(['menu-wanted'])
    } else if (isEngineKey(event, command)) {
      event.preventDefault()
    }
  }

  window.addEventListener('keydown', keyDown, { capture: true })
  window.addEventListener(
    'keyup',
    (event) => {
      if (isEditingItem(event)) return
      if (onlyAlt && event.key === 'Alt' && !IS_MAC && isMeant(event)) {
        event.preventDefault()
        tell(['menu-wanted'])
      }
      onlyAlt = false
    },
    { capture: true },
  )
  for (const event of ['pointerdown', 'wheel']) {
    window.addEventListener(event, () => void (onlyAlt = false), { capture: true, passive: true })
  }
  // Only of the window: within the page the focus may move whenever the page likes.
  window.addEventListener('blur', () => void (onlyAlt = false))
  return (wanted) => void (chords = wanted)
}

/** The menu's editing items come to the page as a key without a name, maybe while the user is at the next one. */
function isEditingItem(event: KeyboardEvent): boolean {
  return event.key === ''
}

function isEngineKey(event: KeyboardEvent, command: boolean): boolean {
  // Help, a question about browsing by caret, and the task manager.
  if (event.key === 'F1' || event.key === 'F7' || (event.key === 'Escape' && event.shiftKey)) return true
  // "Stop loading": the page would stay as far as it has come.
  if (event.key === 'Escape') return document.readyState !== 'complete'
  // Clears the browser's data; without Shift it deletes a word.
  if (event.key === 'Delete') return command && event.shiftKey
  return command && ENGINE_KEYS.some((key) => isKey(event, key))
}

function withhold(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Keyboards for other scripts give another letter; there the place of the key decides. */
function isKey(event: KeyboardEvent, key: string): boolean {
  if (/^[\x20-\x7e]$/.test(event.key) || event.key.length > 1) return event.key.toLowerCase() === key.toLowerCase()
  return event.code === `Key${key.toUpperCase()}`
}
