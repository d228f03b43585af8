import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type axe from 'axe-core'
import type { Page } from 'playwright-core'
import { THEMES, type ThemeName } from '../../renderer/shell/kit/themes.ts'
import { controlsOutOfReach } from './out-of-reach.ts'

interface Checked {
  /** A selector, or what to include and exclude. */
  part?: string | { include: string[] } | { exclude: string[] }
  /** Rules that the page breaks on purpose. Open menus and dialogs, for one, lie outside of every `region`. */
  except?: readonly string[]
}

const RULES_OF_COLOUR = ['color-contrast', 'link-in-text-block']

/**
 * What the accessibility checker finds on a page, and what can't be reached in the smallest window. It looks at the colours
 * in every theme, at all else in the shown one. It leaves the page in the dark: what nobody sees has its place, its focus
 * and its clicks, but the engine needn't draw it.
 */
export async function accessibilityFaults(page: Page, { part = 'html', except = [] }: Checked = {}): Promise<string[]> {
  if (!(await page.evaluate(`'axe' in window`))) await page.evaluate(CHECKER)
  await page.evaluate(settle)
  const themes = THEMES.map(({ name }) => name)
  const found = await page.evaluate(checkThemes, { part, except, themes, rulesOfColour: RULES_OF_COLOUR })
  return [...found, ...(await controlsOutOfReach(page))]
}

/**
 * The checker pauses after each rule, so that people can go on using the page. Here the engine would only use the pauses
 * for drawing each theme.
 */
const CHECKER = `(function (setTimeout) {
${readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')}
})((run, delay, ...given) => delay ? window.setTimeout(run, delay, ...given) : queueMicrotask(() => run(...given)))`

/** Whatever is just appearing is still too pale to be judged. */
export async function settle(): Promise<void> {
  const left = (animation: Animation) =>
    Number(animation.effect?.getComputedTiming().endTime) - Number(animation.currentTime)
  const appearing = document
    .getAnimations()
    .filter((animation) => animation.playState === 'running' && left(animation) < 1000)
  await Promise.allSettled(appearing.map(({ finished }) => finished))
}

interface Wanted extends Required<Checked> {
  themes: readonly ThemeName[]
  rulesOfColour: string[]
}

/** Runs in the page. */
async function checkThemes({ part, except, themes, rulesOfColour }: Wanted): Promise<string[]> {
  const { axe: checker } = window as unknown as { axe: typeof axe }
  const root = document.documentElement
  const rules = Object.fromEntries(except.map((rule) => [rule, { enabled: false }]))
  const check = async (chosen: axe.RunOptions) => {
    root.style.opacity = ''
    const { violations } = await checker.run(part, { ...chosen, rules, resultTypes: ['violations'] })
    root.style.opacity = '0'
    return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  }
  /** As the application does when the user chooses it. */
  const show = async (theme: ThemeName) => {
    root.dataset['theme'] = theme
    root.classList.toggle('dark', theme === 'night')
    // Whoever wants to know of it has heard of it by then.
    await new Promise((resolve) => setTimeout(resolve))
    // Colours may fade into each other, and each that has arrived may set off others.
    const fading = () => document.getAnimations().filter((animation) => animation instanceof CSSTransition)
    for (let changing = fading(); changing.length > 0; changing = fading()) {
      for (const transition of changing) transition.finish()
    }
  }

  const found = await check({})
  const shown = root.dataset['theme'] as ThemeName
  for (const theme of themes.filter((theme) => theme !== shown)) {
    await show(theme)
    const faults = await check({ runOnly: rulesOfColour })
    found.push(...faults.map((fault) => `${theme}: ${fault}`))
  }
  await show(shown)
  return found
}
