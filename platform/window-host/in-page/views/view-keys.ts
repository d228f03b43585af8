import type { ViewInput } from '../wire.ts'

/**
 * A field that nobody sees has the keyboard for the website: so the system's input methods work, and the clipboard.
 * Tab moves inside the website, Control+Shift+Up leaves it, as it leaves a terminal.
 */
export function passOnKeys(tell: (input: ViewInput) => void): { field: HTMLTextAreaElement; focus(): void } {
  const field = document.createElement('textarea')
  field.tabIndex = -1
  field.autocapitalize = 'off'
  field.spellcheck = false
  let returnTo: Element | null = null

  function passKey(event: KeyboardEvent): void {
    // Keys that an input method takes arrive as text, and so does what a program types that no key writes.
    if (!event.isTrusted || event.isComposing || [COMPOSING, NO_KEY].includes(keyCodeOf(event))) return
    const isDown = event.type === 'keydown'
    const command = event.ctrlKey || event.metaKey
    if (command && event.shiftKey && event.key === 'ArrowUp') {
      event.preventDefault()
      if (isDown) leave()
      return
    }
    if (event.key === 'Dead') return
    const letter = event.key.toLowerCase()
    // The system's clipboard is out of the website's reach; "paste" comes as an event of its own.
    if (command && letter === 'v') return
    event.preventDefault()
    event.stopPropagation()
    if (command && (letter === 'c' || letter === 'x')) {
      if (isDown) tell({ kind: 'copy', cuts: letter === 'x' })
      return
    }
    const { key, code, repeat } = event
    const text = isDown && !command ? textOf(key) : ''
    tell({ kind: 'key', isDown, key, code, keyCode: keyCodeOf(event), text, repeat, modifiers: modifiersOf(event) })
  }

  function leave(): void {
    if (returnTo instanceof HTMLElement && returnTo.isConnected) returnTo.focus()
    else field.blur()
  }

  field.addEventListener('keydown', passKey)
  field.addEventListener('keyup', passKey)
  field.addEventListener('compositionupdate', (event) => {
    if (event.isTrusted) tell({ kind: 'composition', text: event.data })
  })
  field.addEventListener('compositionend', (event) => {
    if (event.isTrusted) tell({ kind: 'text', text: event.data })
    field.value = ''
  })
  field.addEventListener('input', (event) => {
    const { isComposing, data, inputType } = event as InputEvent
    if (!event.isTrusted || isComposing || inputType === 'insertCompositionText') return
    if (data) tell({ kind: 'text', text: data })
    field.value = ''
  })
  field.addEventListener('paste', (event) => {
    event.preventDefault()
    const text = event.clipboardData?.getData('text/plain')
    if (event.isTrusted && text) tell({ kind: 'text', text })
  })

  return {
    field,
    focus() {
      if (field.matches(':focus')) return
      returnTo = document.activeElement
      field.focus({ preventScroll: true })
    },
  }
}

/** As the debugging protocol counts them. */
export function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)
}

/** What the engine calls any key while an input method is at work. */
const COMPOSING = 229
const NO_KEY = 0

function textOf(key: string): string {
  if (key === 'Enter') return '\r'
  return /^.$/su.test(key) ? key : ''
}

/** Sites still ask for it, and without it the engine takes no key for a command. */
function keyCodeOf(event: KeyboardEvent): number {
  // oxlint-disable-next-line typescript/no-deprecated
  return event.keyCode
}
