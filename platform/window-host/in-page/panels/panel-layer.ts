export interface Layer {
  /** Replaces what the layer shows. */
  show(style: string, ...content: Node[]): void
  /** Gives the keyboard back to whatever had it. */
  close(): void
}

/**
 * A layer above everything in the page, the page's own dialogs included. The page sees an empty element there: neither
 * its scripts nor its styles reach inside. A modal one keeps the keyboard until it closes, any other leaves it where it
 * is.
 */
export function openLayer({ isModal }: { isModal: boolean }): Layer {
  const element = document.createElement('div')
  const root = element.attachShadow({ mode: 'closed' })
  element.popover = 'manual'

  let returnTo = document.activeElement
  let inside: HTMLElement | null = null
  root.addEventListener('focusin', ({ target }) => void (inside = target as HTMLElement))
  /** What the page wants to have the keyboard meanwhile gets it afterwards. */
  const keepFocus = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || isLayer(target)) return
    returnTo = target
    if (isModal) inside?.focus()
  }
  document.addEventListener('focusin', keepFocus, { capture: true })
  element.addEventListener('keydown', (event) => {
    if (!isModal || event.key !== 'Tab') return
    event.preventDefault()
    const stops = [...root.querySelectorAll<HTMLElement>('button:enabled, input:enabled')]
    const place = stops.findIndex((stop) => stop === root.activeElement)
    stops.at((place + (event.shiftKey ? -1 : 1)) % stops.length)?.focus()
  })
  // A click on a button of this layer would take the keyboard from the page.
  if (!isModal) element.addEventListener('mousedown', (event) => event.preventDefault())
  // What happens in here is none of the page's business.
  for (const event of ['pointerdown', 'mousedown', 'click', 'keydown', 'keyup', 'wheel', 'contextmenu']) {
    element.addEventListener(event, (happened) => happened.stopPropagation())
  }
  document.documentElement.append(element)
  element.showPopover()

  return {
    show(style, ...content) {
      const sheet = new CSSStyleSheet()
      const scheme = `:host { color-scheme: ${isDarkPage() ? 'dark' : 'light'} !important; }`
      sheet.replaceSync([BASE_STYLE, scheme, style].join('\n'))
      root.adoptedStyleSheets = [sheet]
      root.replaceChildren(...content)
    },
    close() {
      const hadFocus = isModal || root.activeElement !== null
      document.removeEventListener('focusin', keepFocus, { capture: true })
      element.remove()
      if (hadFocus && returnTo instanceof HTMLElement) returnTo.focus({ preventScroll: true })
    },
  }
}

export function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  members: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), members)
  element.append(...children)
  return element
}

/** Layers stand beside the page's body. */
function isLayer(element: HTMLElement): boolean {
  return element.parentElement === document.documentElement && element !== document.body
}

/** The page may have a theme of its own, whatever the system prefers. */
function isDarkPage(): boolean {
  for (const element of [document.body, document.documentElement]) {
    const color = getComputedStyle(element)
      .backgroundColor.match(/[\d.]+/g)
      ?.map(Number)
    const [red = 0, green = 0, blue = 0, alpha = 1] = color ?? []
    if (alpha > 0) return 0.3 * red + 0.6 * green + 0.1 * blue < 110
  }
  return matchMedia('(prefers-color-scheme: dark)').matches
}

const BASE_STYLE = `
:host {
  all: initial !important;
  position: fixed !important; inset: 0 !important; width: auto !important; height: auto !important;
  display: block !important; background: transparent !important;
  --surface: light-dark(#ffffff, #222c2e);
  --text: light-dark(#172424, #e8e8e2);
  --muted: light-dark(#5c6767, #9e9f99);
  --line: light-dark(#d6dad6, #454f51);
  --accent: light-dark(#13594d, #82d0b7);
  --on-accent: light-dark(#ffffff, #0b1918);
  --hover: light-dark(#ecf0ec, #313b3d);
  /* Never one of the page's fonts: by loading them piece by piece it would learn the letters that stand here. */
  font: 13px/1.5 system-ui, 'Noto Sans CJK SC', sans-serif !important;
}
* { box-sizing: border-box; }
.surface {
  background: var(--surface); color: var(--text); border: 1px solid var(--line); border-radius: 10px;
  box-shadow: 0 12px 40px rgb(0 0 0 / 0.22);
}
.veil { position: absolute; inset: 0; display: grid; place-items: center; background: rgb(0 0 0 / 0.28); }
button {
  font: inherit; color: inherit; padding: 5px 14px; border: 1px solid var(--line); border-radius: 7px;
  background: var(--surface); cursor: default;
}
button:hover { background: var(--hover); }
button.primary { background: var(--accent); border-color: transparent; color: var(--on-accent); }
button.primary:hover { filter: brightness(1.08); }
button:disabled { opacity: 0.5; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
`
