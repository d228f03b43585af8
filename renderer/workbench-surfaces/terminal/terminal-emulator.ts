import { TERMINAL_SCROLLBACK } from '@quillstead/types/scrolled-out'
import { FitAddon } from '@xterm/addon-fit'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { translate } from '../../shell/text/translate.ts'
import { terminalTheme } from './terminal-theme.ts'

/** Draws what a program prints, and tells what the user types. It always fills its host. */
export interface TerminalEmulator {
  size(): TerminalSize
  /** Comes back when it is drawn, or when nothing is drawn any more. */
  write(bytes: Uint8Array | string): Promise<void>
  focus(): void
  followTheme(): void
  dispose(): void
}

export interface TerminalSize {
  readonly rows: number
  readonly cols: number
}

export interface TerminalEmulatorEvents {
  /** Mouse reports of old programs are bytes. */
  onInput(data: string | Uint8Array): void
  onResize(): void
  onTitle(title: string): void
  onLink(url: string): void
  /** The user wants to leave by the keyboard. */
  onLeave(): void
}

/** The page stands still while one piece is worked off. */
const MAX_PIECE_BYTES = 32 * 1024

export function createTerminalEmulator(
  host: HTMLElement,
  { rows, cols }: TerminalSize,
  events: TerminalEmulatorEvents,
): TerminalEmulator {
  Terminal.strings.promptLabel = translate('desktop.vnext.surface.terminal.aria')
  const terminal = new Terminal({
    rows,
    cols,
    cursorBlink: true,
    cursorStyle: 'bar',
    cursorWidth: 1,
    fontFamily: "'SFMono-Regular', 'SF Mono', 'Menlo', 'Cascadia Code', monospace",
    fontSize: 12.5,
    fontWeight: '400',
    fontWeightBold: '600',
    letterSpacing: 0.1,
    // Of the font's own height, not of its size.
    lineHeight: 1.2,
    scrollback: TERMINAL_SCROLLBACK,
    // Programs choose colours for black or white screens, which ours never are.
    minimumContrastRatio: 4.5,
    allowProposedApi: false,
    theme: terminalTheme(),
    linkHandler: { activate: (_event, url) => events.onLink(url) },
  })
  const fit = new FitAddon()
  terminal.loadAddon(fit)
  terminal.loadAddon(new WebLinksAddon((_event, url) => events.onLink(url)))
  terminal.attachCustomKeyEventHandler((event) => {
    if (event.ctrlKey && event.shiftKey && event.key === 'ArrowUp') {
      event.preventDefault()
      if (event.type === 'keydown') events.onLeave()
      return false
    }
    return !isClipboardKey(event, terminal.hasSelection())
  })
  host.replaceChildren()
  terminal.open(host)

  const listeners = new AbortController()
  // The next Ctrl+C is for the program again.
  host.addEventListener('copy', () => terminal.clearSelection(), listeners)
  terminal.onData(events.onInput)
  terminal.onBinary((data) => events.onInput(Uint8Array.from(data, (character) => character.charCodeAt(0))))
  terminal.onResize(events.onResize)
  terminal.onTitleChange(events.onTitle)
  const sizes = new ResizeObserver(() => {
    if (host.clientWidth > 0 && host.clientHeight > 0) fit.fit()
  })
  sizes.observe(host)

  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  return {
    size: () => ({ rows: terminal.rows, cols: terminal.cols }),
    write(output) {
      const bytes = typeof output === 'string' ? new TextEncoder().encode(output) : output
      for (let start = 0; start < bytes.length; start += MAX_PIECE_BYTES) {
        terminal.write(bytes.subarray(start, start + MAX_PIECE_BYTES))
      }
      const { promise: written, resolve } = Promise.withResolvers<void>()
      terminal.write('', resolve)
      return Promise.race([written, ended])
    },
    focus: () => terminal.focus(),
    followTheme() {
      terminal.options.theme = terminalTheme()
    },
    dispose() {
      sizes.disconnect()
      listeners.abort()
      terminal.dispose()
      host.replaceChildren()
      end()
    },
  }
}

/** These the engine handles, other than on a Mac, where copying and pasting has keys that no program wants. */
function isClipboardKey({ ctrlKey, altKey, metaKey, shiftKey, key }: KeyboardEvent, hasSelection: boolean): boolean {
  if (!ctrlKey || altKey || metaKey || navigator.platform.startsWith('Mac')) return false
  return key.toLowerCase() === 'v' || (key === 'c' && !shiftKey && hasSelection)
}
