import type { ObjectDirective } from 'vue'

/**
 * Makes the buttons of a toolbar one stop for Tab, with arrows, Home and End between them. Tab comes back to the button
 * that had the focus last.
 */
export const vOneStop: ObjectDirective<HTMLElement> = {
  mounted(toolbar) {
    toolbar.addEventListener('focusin', ({ target }) => stopAt(toolbar, target))
    toolbar.addEventListener('keydown', moveByKey)
    stopAt(toolbar)
  },
  updated: (toolbar) => stopAt(toolbar),
}

function stopAt(toolbar: HTMLElement, wanted?: EventTarget | null) {
  const buttons = enabledButtons(toolbar)
  const stop = buttons.find((button) => button === wanted) ?? buttons.find(({ tabIndex }) => tabIndex === 0)
  for (const button of buttons) button.tabIndex = button === (stop ?? buttons[0]) ? 0 : -1
}

function moveByKey(event: KeyboardEvent) {
  const toolbar = event.currentTarget as HTMLElement
  const buttons = enabledButtons(toolbar)
  const index = buttons.findIndex((button) => button === event.target)
  if (index < 0 || event.ctrlKey || event.altKey || event.metaKey) return
  const [back, on] = [buttons.at(index - 1), buttons[(index + 1) % buttons.length]]
  const isMirrored = getComputedStyle(toolbar).direction === 'rtl'
  const next: Partial<Record<string, HTMLElement>> = {
    ArrowLeft: isMirrored ? on : back,
    ArrowRight: isMirrored ? back : on,
    Home: buttons[0],
    End: buttons.at(-1),
  }
  if (!next[event.key]) return
  event.preventDefault()
  next[event.key]?.focus()
}

function enabledButtons(toolbar: HTMLElement): HTMLElement[] {
  return [...toolbar.querySelectorAll<HTMLElement>('button:enabled')]
}
