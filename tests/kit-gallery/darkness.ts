import type { BrowserContext } from 'playwright-core'

/**
 * Most tests look at nothing that the engine draws, which would take it a third of its time. In the dark all else is as ever:
 * what nobody sees has its place, its focus and its clicks.
 */
export function darken(context: BrowserContext): Promise<unknown> {
  return context.addInitScript(() => {
    const darkness = new CSSStyleSheet()
    darkness.replaceSync('html { opacity: 0 }')
    document.adoptedStyleSheets.push(darkness)
    Object.assign(window, {
      light(isOn: boolean) {
        darkness.disabled = isOn
      },
    })
  })
}

/** A page in the dark can be lit for whoever judges what would be seen. */
export interface DarkPage {
  light?(isOn: boolean): void
}
