/*
 * Turns the page's design tokens into a theme for xterm. A hidden element takes on one token after
 * another, and the colour that the browser computes goes to the theme names listed with it. The
 * result is a snapshot, so it must be built again when the tokens change.
 */
import type { ITheme } from '@xterm/xterm'

/** The emulator's colours, as the design tokens are at the moment. */
export function terminalTheme(): ITheme {
  const probe = document.createElement('span')
  probe.style.cssText = 'position: fixed; visibility: hidden; pointer-events: none'
  // Only an element in the document inherits the tokens and has computed styles.
  document.body.append(probe)
  const theme: ITheme = {}
  for (const [token, fallback, names] of COLORS) {
    // The emulator can't resolve var() itself, so it gets the computed colour instead.
    probe.style.color = `var(${token}, ${fallback})`
    const color = getComputedStyle(probe).color || fallback
    for (const name of names) theme[name] = color
  }
  probe.remove()
  return theme
}

/**
 * extendedAnsi holds a list of colours, while the loop above assigns a single string to each name.
 */
type ColorName = Exclude<keyof ITheme, 'extendedAnsi'>

/** Token, its colour on paper, and what has it. */
const COLORS: readonly (readonly [token: string, fallback: string, names: readonly ColorName[]])[] = [
  ['--ds-surface-raised', '#ffffff', ['background', 'cursorAccent']],
  [
    '--ds-text-primary',
    '#172424',
    ['foreground', 'selectionForeground', 'scrollbarSliderActiveBackground', 'black', 'brightWhite'],
  ],
  ['--ds-text-secondary', '#354343', ['scrollbarSliderHoverBackground', 'white', 'brightBlack']],
  ['--ds-accent-primary', '#13594d', ['blue', 'brightBlue']],
  ['--ds-accent-primary-surface', '#dceee9', ['selectionBackground', 'selectionInactiveBackground']],
  ['--ds-status-success', '#24603d', ['cursor', 'green', 'brightGreen']],
  ['--ds-status-warning', '#7d4f12', ['yellow', 'brightYellow']],
  ['--ds-status-danger', '#a43525', ['red', 'brightRed']],
  ['--ds-accent-secondary', '#f4b93c', ['magenta', 'brightMagenta']],
  ['--ds-accent-tertiary', '#26578b', ['cyan', 'brightCyan']],
  ['--ds-border-strong', '#a3aaa4', ['scrollbarSliderBackground', 'overviewRulerBorder']],
]
