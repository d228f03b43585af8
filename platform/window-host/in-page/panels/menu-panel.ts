/*
 * Draws a menu bar with one menu open and turns clicks and keys into a single kind of outcome, an
 * answer passed to `tell`. The index of the open title is the shared state: pointer, click and
 * arrow keys all change it through `open`, which redraws the menu below. Focus, not a variable,
 * marks the current item within a menu.
 */
import type { MenuEntry, MenuPanel, PanelAnswer } from '../wire.ts'
import { create, type Layer } from './panel-layer.ts'

/** A menu bar along the window's upper edge with one menu open, as the keyboard and the pointer expect it. */
export function drawMenu(layer: Layer, { entries }: MenuPanel, tell: (answer: PanelAnswer) => void): void {
  const titles = entries.map((entry, index) =>
    create('button', {
      className: 'title',
      role: 'menuitem',
      textContent: entry.label,
      // Without the comparison, moves over the open title would redraw its menu and take the focus
      // back from an item.
      onpointermove: () => index !== current && open(index),
      onclick: () => (entry.entries ? open(index) : choose(entry)),
    }),
  )
  const bar = create('nav', { className: 'surface', role: 'menubar' }, ...titles)
  const menu = create('div', { className: 'surface menu', role: 'menu' })
  const backdrop = create('div', { className: 'backdrop', onpointerdown: () => tell({ dismissed: true }) })
  let current = 0

  // An entry without an action still closes the menu, as a dismissal.
  function choose(entry: MenuEntry): void {
    tell(entry.action === undefined ? { dismissed: true } : { action: entry.action })
  }

  function open(index: number): void {
    // Wraps at both ends: with four titles, left from the first gives (-1 + 4) % 4 = 3, the last.
    current = (index + entries.length) % entries.length
    titles.forEach((title, place) => title.classList.toggle('open', place === current))
    menu.replaceChildren(...(entries[current]!.entries ?? []).map(drawEntry))
    menu.hidden = menu.childElementCount === 0
    // A title's offset counts from the positioned bar, so the bar's own offset is added.
    menu.style.left = `${titles[current]!.offsetLeft + bar.offsetLeft}px`
    titles[current]!.focus()
  }

  function drawEntry(entry: MenuEntry): HTMLElement {
    // An entry without a label is a separator. Not being a button, it is passed over by the arrow
    // keys.
    if (!entry.label) return create('hr')
    const item = create('button', { role: 'menuitem', onclick: () => choose(entry) })
    item.append(create('span', { textContent: entry.label }))
    if (entry.keys) item.append(create('kbd', { textContent: entry.keys }))
    // Not when it enters: the menu may open under a pointer that rests.
    item.onpointermove = () => item.focus()
    return item
  }

  function move(step: 1 | -1): void {
    const items = [...menu.querySelectorAll('button')]
    const focused = items.findIndex((item) => item.matches(':focus'))
    // Right after opening, the focus is on a title and `focused` is -1. Down then gives 0, but up
    // would give -2 + length, the last item but one, hence the case of its own.
    const next = focused < 0 && step < 0 ? items.length - 1 : (focused + step + items.length) % items.length
    items[next]?.focus()
  }

  const keys: Record<string, () => void> = {
    Escape: () => tell({ dismissed: true }),
    ArrowLeft: () => open(current - 1),
    ArrowRight: () => open(current + 1),
    ArrowDown: () => move(1),
    ArrowUp: () => move(-1),
  }
  const whole = create('div', { className: 'whole' }, backdrop, bar, menu)
  whole.onkeydown = (event) => {
    const action = keys[event.key]
    if (!action) return
    event.preventDefault()
    action()
  }
  layer.show(STYLE, whole)
  // Comes after `show`, because elements outside the document have no offsets and take no focus.
  open(0)
}

/**
 * `.menu[hidden]` is needed because `display: grid` would otherwise override the attribute, and a
 * title without entries would show an empty box.
 */
const STYLE = `
.backdrop { position: absolute; inset: 0; }
nav { position: absolute; top: 6px; left: 6px; display: flex; gap: 2px; padding: 4px; }
button { border: 0; outline: 0; background: none; text-align: start; }
.title { padding: 3px 10px; border-radius: 6px; }
.title.open, button:hover { background: var(--hover); }
.menu { position: absolute; top: 46px; min-width: 230px; padding: 5px; display: grid; }
.menu[hidden] { display: none; }
.menu button { display: flex; justify-content: space-between; gap: 32px; padding: 4px 10px; border-radius: 6px; }
.menu button:focus { background: var(--accent); color: var(--on-accent); }
kbd { font: inherit; opacity: 0.6; }
hr { width: 100%; margin: 5px 0; border: 0; border-top: 1px solid var(--line); }
`
