import type axe from 'axe-core'
import type { Page } from 'playwright-core'
import { THEMES, type ThemeName } from '../../renderer/shell/kit/themes.ts'
import { CHECKER_ADDRESS } from './accessibility-checker.ts'
import { controlsOutOfReach } from './out-of-reach.ts'
import type { textLooks } from './text-looks.ts'

interface Parts {
  include: string[]
  exclude: string[]
}

interface Checked {
  /** A selector, or what to include or exclude. */
  part?: string | Pick<Parts, 'include'> | Pick<Parts, 'exclude'>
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
  if (!(await page.evaluate(`'axe' in window`))) {
    await page.addScriptTag({ url: CHECKER_ADDRESS })
    await page.evaluate((looks) => void Object.assign(window, { readable: new Set(looks) }), [...readableLooks])
  }
  await page.evaluate(settle)
  const themes = THEMES.map(({ name }) => name)
  const { found, readable } = await page.evaluate(checkThemes, { part, except, themes, rulesOfColour: RULES_OF_COLOUR })
  for (const look of readable) readableLooks.add(look)
  return [...found, ...(await page.evaluate(namedTwice)), ...(await controlsOutOfReach(page))]
}

/** Runs in the page. Screen readers read a tooltip after the name, unless an empty description stands in its place. */
function namedTwice(): string[] {
  return [...document.querySelectorAll<HTMLElement>('[aria-label][title]:not([aria-description])')]
    .filter((control) => control.title === control.ariaLabel && control.checkVisibility())
    .map(({ outerHTML }) => `says its name twice: ${outerHTML.slice(0, 200)}`)
}

/** Text that looks like one that could be read can be read, too. Most looks come again and again on every page. */
const readableLooks = new Set<string>()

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

interface Found {
  found: string[]
  /** The looks of texts that are readable and weren't known to be. */
  readable: string[]
}

interface CheckedPage {
  axe: typeof axe
  textLooks: typeof textLooks
  readable: Set<string>
}

/** Runs in the page. */
async function checkThemes({ part, except, themes, rulesOfColour }: Wanted): Promise<Found> {
  const { axe: checker, textLooks, readable } = window as unknown as CheckedPage
  const root = document.documentElement
  const newlyReadable: string[] = []
  const rules = Object.fromEntries(except.map((rule) => [rule, { enabled: false }]))
  const describe = (violations: axe.Result[]) =>
    violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))

  const checkAllButColours = async () => {
    const withoutColours = Object.fromEntries(rulesOfColour.map((rule) => [rule, { enabled: false }]))
    const chosen = { rules: { ...rules, ...withoutColours }, resultTypes: ['violations' as const] }
    return describe((await checker.run(part, chosen)).violations)
  }

  const { include = ['html'], exclude = [] }: Partial<Parts> = typeof part === 'string' ? { include: [part] } : part
  const isMeant = (element: Element) =>
    include.some((selector) => element.closest(selector)) && !exclude.some((selector) => element.closest(selector))
  const checkColours = async () => {
    const looks = textLooks()
    // Links may have to differ from the text around them, too.
    const links = [...document.querySelectorAll('a[href], [role=link]')]
    const remaining = new Set([...links, ...looks.keys()].filter(isMeant))
    const isKnown = (element: Element) => !links.includes(element) && readable.has(looks.get(element) ?? '')
    const faults: string[] = []
    const check = async (elements: Element[]) => {
      for (const element of elements) remaining.delete(element)
      if (elements.length === 0) return
      const { violations, passes } = await checker.run(
        { include: elements, exclude },
        { runOnly: rulesOfColour, rules, resultTypes: ['violations', 'passes'], selectors: false, elementRef: true },
      )
      faults.push(...describe(violations))
      // What lies within them has been looked at as well.
      for (const { nodes } of [...violations, ...passes]) for (const { element } of nodes) remaining.delete(element!)
      for (const { element, any } of passes.find(({ id }) => id === 'color-contrast')?.nodes ?? []) {
        const look = element && looks.get(element)
        // What lies out of sight passes without having been measured.
        const isMeasured = any.some(({ data }) => data?.contrastRatio > 0)
        if (!look || !isMeasured || readable.has(look)) continue
        readable.add(look)
        newlyReadable.push(look)
      }
    }
    // One of each look is mostly enough.
    const unknown = [...remaining].filter((element) => !isKnown(element))
    await check([...new Map(unknown.map((element) => [looks.get(element) ?? element, element])).values()])
    await check([...remaining].filter((element) => !isKnown(element)))
    return faults
  }

  const lit = async (check: () => Promise<string[]>) => {
    root.style.opacity = ''
    const faults = await check()
    root.style.opacity = '0'
    return faults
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

  const found = [...(await lit(checkAllButColours)), ...(await lit(checkColours))]
  const shown = root.dataset['theme'] as ThemeName
  for (const theme of themes.filter((theme) => theme !== shown)) {
    await show(theme)
    const faults = await lit(checkColours)
    found.push(...faults.map((fault) => `${theme}: ${fault}`))
  }
  await show(shown)
  return { found, readable: newlyReadable }
}
