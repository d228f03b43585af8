/*
 * Helps tests use the browser beside a conversation: open an address, wait for tab titles, click
 * into the site. Clicks go by page coordinates, so `clickInSite` first asks `placeOfSite` where
 * the site lies.
 */
import { expect, vi } from 'vitest'
import { clickAt } from '../page/keyboard.ts'
import type { Window } from './chat-window.ts'

/** How high the parts of a test's site are, one below the other. */
export const LINE = 50

/** In the browser beside the conversation. */
export async function visit(user: Window, address: string): Promise<void> {
  await user.fill('Enter URL', address)
  await user.press('Open')
}

export function showsTabs({ page }: Window, ...titles: string[]): Promise<void> {
  return vi.waitFor(async () => {
    const shown = `[...document.querySelectorAll('.browser-tabs [role=tab]')].map(({ innerText }) => innerText.trim())`
    expect(await page.evaluate(shown)).toEqual(titles)
  })
}

export async function clickInSite(user: Window, line: number): Promise<void> {
  const { x, y, width } = await placeOfSite(user)
  await clickAt(user.page, x + width / 2, y + (line + 0.5) * LINE)
}

export function placeOfSite({ page }: Window): Promise<DOMRect> {
  return page.evaluate(`document.querySelector('.browser-panel__surface').getBoundingClientRect().toJSON()`)
}
