import axe from 'axe-core'
import type { Page } from 'playwright-core'

interface Checked {
  /** A selector, or what to include and exclude. */
  part?: string | { include: string[] } | { exclude: string[] }
  /** Rules that the page breaks on purpose. Open menus and dialogs, for one, lie outside of every `region`. */
  except?: readonly string[]
}

/** What the accessibility checker finds on a page. */
export async function accessibilityFaults(page: Page, { part = 'html', except = [] }: Checked = {}): Promise<string[]> {
  await page.evaluate(axe.source)
  await page.evaluate(settle)
  const rules = Object.fromEntries(except.map((rule) => [rule, { enabled: false }]))
  const { violations } = await page.evaluate(
    (given) => (window as unknown as { axe: typeof axe }).axe.run(given.part, { rules: given.rules }),
    { part, rules },
  )
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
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
