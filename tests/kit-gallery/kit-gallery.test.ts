import { accessibilityFaults } from './accessibility-faults.ts'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { showNext, startGallery, type Gallery } from './open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery()
  page = await gallery.open()
})
afterAll(() => gallery.close())

async function open(query = '?', reducedMotion: 'reduce' | null = 'reduce') {
  await page.emulateMedia({ reducedMotion })
  await showNext(page, query)
}

test.each(['lang=en', 'lang=zh'])('the controls are open to everybody: %s', async (query) => {
  await open(`?${query}`)
  expect(await faults()).toEqual([])
})

test('a text that one theme makes too pale is found, though it could be read before', async () => {
  await open()
  const check = () => accessibilityFaults(page, { part: 'h2' })
  expect(await check()).toEqual([])
  await page.evaluate(() => {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync("[data-theme='night'] h2 { color: #444 }")
    document.adoptedStyleSheets.push(sheet)
  })
  onTestFinished(() => page.evaluate(() => void document.adoptedStyleSheets.pop()))
  expect(await check()).toContainEqual(expect.stringMatching(/^night: color-contrast: <h2/))
})

test('what floats above the page is open to everybody', async () => {
  await open()
  for (const trigger of ['select', 'menu', 'popover', 'dialog', 'tooltip', 'overlay']) {
    await page.locator(`#${trigger}`).press(trigger === 'tooltip' ? 'Shift' : 'Enter')
    await openSurface().waitFor()
    expect(await faults(), trigger).toEqual([])
    await page.keyboard.press('Escape')
    await openSurface().waitFor({ state: 'detached' })
  }
})

test('Tab reaches every control, and each shows that it has the focus', async () => {
  await open()
  const count = await page.evaluate(() => {
    const controls = [...document.querySelectorAll('button, input, textarea, a[href]')].filter(
      (control) => !control.matches(':disabled, [tabindex="-1"]') && control.checkVisibility(),
    )
    controls.forEach((control, index) => control.setAttribute('data-stop', String(index)))
    return controls.length
  })
  const reached: (string | null)[] = []
  const withoutFocusMark: string[] = []
  for (let step = 0; step < count; step++) {
    await page.keyboard.press('Tab')
    await transitionsEnd()
    const stop = await page.evaluate(() => {
      const control = document.activeElement!
      const marked = [control, control.parentElement!].some((element) => {
        const { outlineStyle, outlineWidth, boxShadow } = getComputedStyle(element)
        return (outlineStyle !== 'none' && parseFloat(outlineWidth) >= 2) || boxShadow.includes('0px 0px 0px 3px')
      })
      return { index: control.getAttribute('data-stop'), marked, html: control.outerHTML.slice(0, 120) }
    })
    reached.push(stop.index)
    if (!stop.marked) withoutFocusMark.push(stop.html)
  }
  expect(reached).toEqual(Array.from({ length: count }, (_, index) => String(index)))
  expect(withoutFocusMark).toEqual([])
})

test('a select is worked by keys, and skips what is disabled', async () => {
  await open()
  const select = page.locator('#select')
  await pressKeys(select, 'ArrowDown', 'ArrowUp', 'Enter')
  expect(await select.textContent()).toContain('New chat')
  expect(await hasFocus(select)).toBe(true)

  await pressKeys(select, 'ArrowUp', 'Enter')
  expect(await select.textContent()).toContain('Recent session')
})

test('a press beside a select closes it and leaves the focus where the user pressed', async () => {
  await open()
  await page.locator('#select').click()
  await page.locator('#search').click()
  await openSurface().waitFor({ state: 'detached' })
  expect(await hasFocus(page.locator('#search'))).toBe(true)
})

test('Escape closes the top layer only, and reaches nothing below', async () => {
  await open()
  await page.locator('#overlay').press('Enter')
  const search = page.locator('#overlay-search')
  expect(await hasFocus(page.getByRole('button', { name: 'Close' }))).toBe(true)
  await page.locator('#overlay-tooltip').focus()
  await page.getByRole('tooltip').waitFor()

  await search.hover()
  await page.locator('#overlay-tooltip').focus()
  await page.keyboard.press('Escape')
  await page.getByRole('tooltip').waitFor({ state: 'detached' })
  expect(await search.inputValue()).toBe('roof')
  await search.focus()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await hasFocus(page.locator('#overlay'))).toBe(true)
})

test('a popover follows its trigger in the tab order, and holds the layers that it opens', async () => {
  await open()
  const panel = page.getByRole('dialog', { name: 'Filters' })
  await page.locator('#popover').press('Enter')
  await panel.waitFor()
  await page.keyboard.press('Tab')
  expect(await hasFocus(page.locator('#popover-select'))).toBe(true)

  await page.locator('#popover-select').click()
  await page.getByRole('option', { name: 'In the office' }).click()
  expect(await page.locator('#popover-select').textContent()).toContain('In the office')
  expect(await panel.isVisible()).toBe(true)

  await page.locator('#popover-apply').focus()
  await page.keyboard.press('Tab')
  expect(await hasFocus(page.locator('#dialog'))).toBe(true)
  await page.locator('#search').click()
  await panel.waitFor({ state: 'detached' })
})

test('a dialog keeps the focus inside and gives it back', async () => {
  await open()
  await page.locator('#dialog').press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Edit the task' })
  const title = dialog.getByLabel('Title')
  expect(await hasFocus(title)).toBe(true)
  await page.keyboard.press('Shift+Tab')
  expect(await hasFocus(dialog.getByRole('button', { name: 'Close' }))).toBe(true)
  await page.keyboard.press('Tab')
  expect(await hasFocus(title)).toBe(true)

  await page.locator('#dialog-select').click()
  await page.getByRole('option', { name: 'In the office' }).click()
  expect(await hasFocus(page.locator('#dialog-select'))).toBe(true)

  // A selection that is drawn past the edge is no press on the backdrop.
  const box = (await title.boundingBox())!
  await page.mouse.move(box.x + 20, box.y + 10)
  await page.mouse.down()
  await page.mouse.move(20, 400)
  await page.mouse.up()
  expect(await dialog.isVisible()).toBe(true)
  await page.mouse.click(20, 400)
  await dialog.waitFor({ state: 'detached' })
  expect(await hasFocus(page.locator('#dialog'))).toBe(true)
})

test('a dialog that opens again before it has gone stays', async () => {
  await open('?', null)
  const dialog = page.getByRole('dialog', { name: 'Edit the task' })
  await page.locator('#dialog').press('Enter')
  const first = await dialog.elementHandle()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  await page.waitForFunction((element) => !element?.isConnected, first)
  expect(await dialog.count()).toBe(1)
})

test('a typed confirmation lies on top and wants the exact text', async () => {
  await open()
  await page.locator('#dialog').press('Enter')
  await page.getByRole('button', { name: 'Delete' }).press('Enter')
  const confirmation = page.getByRole('dialog', { name: 'Delete the task?' })
  expect(await hasFocus(confirmation.getByRole('button', { name: 'Keep it' }))).toBe(true)

  const field = confirmation.getByRole('textbox')
  await field.click()
  await field.fill('morning news')
  await field.press('Enter')
  // By then it would have begun to leave.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  await transitionsEnd()
  expect(await confirmation.isVisible()).toBe(true)
  await field.fill('  Morning news ')
  await field.press('Enter')
  await confirmation.waitFor({ state: 'detached' })
  expect(await hasFocus(page.getByRole('button', { name: 'Delete' }))).toBe(true)
})

test('the focus stays on what only moves, and goes on when what has it is removed', async () => {
  await open()
  const remove = (name: string) => page.getByRole('button', { name: `Remove ${name}` })
  await remove('mail').focus()
  await remove('mail').evaluate(({ parentElement: chip }) => chip!.parentElement!.append(chip!))
  await expect.poll(() => hasFocus(remove('mail'))).toBe(true)
  await page.keyboard.press('Enter')
  await expect.poll(() => hasFocus(remove('slides'))).toBe(true)
  await page.mouse.click(2, 2)
  expect(await hasFocus(remove('slides'))).toBe(false)
})

test('who removes something with the mouse isn’t taken to a distant next control', async () => {
  await open()
  const remove = (name: string) => page.getByRole('button', { name: `Remove ${name}` })
  await remove('slides').evaluate(({ parentElement: chip }) => (chip!.style.marginBlockStart = '4000px'))
  await remove('mail').scrollIntoViewIfNeeded()
  const { y } = (await remove('slides').boundingBox())!
  await remove('mail').click()
  await expect.poll(() => hasFocus(remove('slides'))).toBe(true)
  expect(await remove('slides').boundingBox()).toMatchObject({ y })
})

test('a dialog that a menu opens gives the focus back to the trigger of the menu', async () => {
  await open()
  await pressKeys(page.locator('#layers-menu'), 'Enter', 'Enter', 'Enter')
  // Both may still be fading.
  await expect.poll(() => openSurface().count()).toBe(0)
  expect(await hasFocus(page.locator('#layers-menu'))).toBe(true)
})

test('the cube turns, and is whole again as soon as the user wants less motion', async () => {
  await open('?', null)
  const cube = page.locator('.quillstead-cube-loader--lg').first()
  const turned = cube.locator('[data-quillstead-cube-layer] [data-quillstead-cubie]')
  await expect.poll(() => turned.count(), { interval: 20 }).toBe(4)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await expect.poll(() => turned.count()).toBe(0)
  const atHome = await cube.locator('[data-quillstead-cubie]').evaluateAll((cubies) =>
    cubies.map((cubie) => {
      const { cubeX, cubeY, cubeZ } = (cubie as HTMLElement).dataset
      const { m41, m42, m43 } = new DOMMatrix(getComputedStyle(cubie).transform)
      return [m41, m42, m43].map(Math.sign).join() === [cubeX, cubeY, cubeZ].join()
    }),
  )
  expect(atHome).toEqual(Array(8).fill(true))
})

/** What the checker finds, without two rules that the kit breaks on purpose. */
async function faults(): Promise<string[]> {
  await transitionsEnd()
  return accessibilityFaults(page, {
    // Menus and tooltips belong to their triggers, not to a landmark. Toasts are articles that announce themselves.
    except: ['region', 'aria-allowed-role'],
  })
}

async function transitionsEnd() {
  await page.evaluate(() => Promise.allSettled(document.getAnimations().map((animation) => animation.finished)))
}

function openSurface(): Locator {
  return page.locator('[role="listbox"], [role="menu"], [role="dialog"], [role="tooltip"]')
}

/** Each key goes to whatever has the focus once the page has settled. */
async function pressKeys(control: Locator, ...keys: string[]) {
  await control.focus()
  for (const key of keys) {
    await page.keyboard.press(key)
    await transitionsEnd()
  }
}

async function hasFocus(control: Locator): Promise<boolean> {
  return control.evaluate((element) => element.contains(document.activeElement))
}
