import axe from 'axe-core'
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
 * in every theme, at all else in the shown one.
 */
export async function accessibilityFaults(page: Page, { part = 'html', except = [] }: Checked = {}): Promise<string[]> {
  if (!(await page.evaluate(`'axe' in window`))) await page.evaluate(`${axe.source}; undefined`)
  const rules = Object.fromEntries(except.map((rule) => [rule, { enabled: false }]))
  const check = async (chosen: axe.RunOptions) => {
    await page.evaluate(settle)
    const options: axe.RunOptions = { ...chosen, rules, resultTypes: ['violations'] }
    const { violations } = await page.evaluate(
      (given) => (window as unknown as { axe: typeof axe }).axe.run(given.part, given.options),
      { part, options },
    )
    return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  }

  const found = await check({})
  const shown = await page.evaluate(() => document.documentElement.dataset['theme'] as ThemeName)
  for (const { name } of THEMES.filter(({ name }) => name !== shown)) {
    await page.evaluate(showTheme, name)
    const faults = await check({ runOnly: RULES_OF_COLOUR })
    found.push(...faults.map((fault) => `${name}: ${fault}`))
  }
  await page.evaluate(showTheme, shown)
  found.push(...(await controlsOutOfReach(page)))
  return found
}

/** Whatever is just appearing is still too pale to be judged. */
export async function settle(): Promise<void> {
  const left = (animation: Animation) =>
    Number(animation.effect?.getComputedTiming().endTime) - Number(animation.currentTime)
  const appearing = document
    .getAnimations()
    .filter((animation) => animation.playState === 'running' && left(animation) < 1000)
  await Promise.allSettled(appearing.map(({ finished }) => finished))
}

/** As the application does when the user chooses it. */
function showTheme(name: ThemeName): void {
  document.documentElement.dataset['theme'] = name
  document.documentElement.classList.toggle('dark', name === 'night')
}
