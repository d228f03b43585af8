/*
 * Lets two writers change one file at the same moment, one through the keyboard in the open
 * editor, the other straight on the page's disk, and then compares the words in the file with
 * those that went in. Each writer has its own dice with a fixed start, so choices and pauses are
 * the same in each run, though the timing of the browser is not.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'
import type { SamplePage } from './page/sample-disk.ts'

/** Of each hand. With some hundred the same test finds what happens seldom. */
const EDITS = 12

let gallery: Gallery
beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

/**
 * One row for each room, below the header: rows 2 to 9 of the table.
 */
const ROOMS = ['attic', 'bath', 'cellar', 'den', 'hall', 'kitchen', 'porch', 'study']

test.each([
  ['letter.md', 'text/markdown', '# Roof\n\nThe old roof leaks.\n\n- slate\n- larch\n\nWe begin on Monday.\n'],
  ['notes.txt', 'text/plain', 'Call Nordlund\nAsk for the colour\n\nWe begin on Monday\n'],
  ['costs.csv', 'text/csv', `room,who,paid,open\n${ROOMS.map((room) => `${room},Tom,,\n`).join('')}`],
  ['tool.py', 'text/x-python', 'def one():\n    a = 1\n    return a\n\n\ndef two():\n    return one()\n'],
])('whatever a person and the agent write into %s at the same time is there, once', async (name, mimeType, content) => {
  // The page opens on another sample, because the file under test must be added to its disk before
  // it can be shown.
  const page = await gallery.open('?file=plan.dwg', { reducedMotion: 'reduce' })
  await page.evaluate(
    (file) => {
      const { disk, show } = window as unknown as SamplePage
      disk.add(file)
      show(file.name)
    },
    { name, mimeType, content },
  )
  await page.locator('.ProseMirror, .cm-content, .table-editor textarea').first().focus()

  const [person, agent] = [createDice(1), createDice(2)]
  // Each word is unique and closed by a g: p0g to p11g. A word torn apart or run into its
  // neighbour no longer matches.
  const words = (letter: string) => Array.from({ length: EDITS }, (_, edit) => `${letter}${edit}g`)
  const [typed, written] = [words('p'), words('a')]
  await Promise.all([writeAsPerson(page, name, typed, person), writeAsAgent(page, name, written, agent)])

  // Sorting makes the place of a word irrelevant but keeps duplicates, so a word written twice
  // fails as surely as a lost one.
  const read = async () => {
    const text = await page.evaluate((file) => String((window as unknown as SamplePage).disk.read(file)), name)
    return (text.match(/\w+/g) ?? []).toSorted()
  }
  // In Python each word is written as an assignment, p0g = 1, and so brings a 1 with it.
  const own = name.endsWith('.py') ? typed.flatMap((word) => [word, '1']) : typed
  const others = name.endsWith('.py') ? written.flatMap((word) => [word, '1']) : written
  // Polled, since the last typing reaches the disk only some time after the keys.
  await expect.poll(read).toEqual([...content.match(/\w+/g)!, ...own, ...others].toSorted())
  expect(await page.locator('.changed-elsewhere').count()).toBe(0)
  await page.close()
})

/** Anywhere in the text, every other word by an input method. */
async function writeAsPerson(page: Page, name: string, words: string[], dice: Dice): Promise<void> {
  const { keyboard } = page
  const session = await page.context().newCDPSession(page)
  for (const [index, word] of words.entries()) {
    if (name.endsWith('.csv')) {
      // Column C is paid, while the agent fills the last column, so the two meet in a row but not
      // in a cell of it.
      await page.getByLabel(`C${2 + dice(ROOMS.length)}`, { exact: true }).focus()
    } else {
      for (let steps = dice(8); steps > 0; steps--) await keyboard.press(dice(2) ? 'ArrowUp' : 'ArrowDown')
    }
    await keyboard.press('End')
    await keyboard.press(name.endsWith('.py') ? 'Enter' : 'Space')
    if (index % 2 === 0) {
      await keyboard.type(word, { delay: dice(50) })
    } else {
      for (let end = 1; end <= word.length; end++) {
        const composed = { text: word.slice(0, end), selectionStart: end, selectionEnd: end }
        // Each call replaces the composition so far: p, p1, p1g. The insertText below then commits
        // the word.
        await session.send('Input.imeSetComposition', composed)
        await page.waitForTimeout(dice(50))
      }
      await session.send('Input.insertText', { text: word })
    }
    if (name.endsWith('.py')) await keyboard.type(' = 1')
    // Now and then long enough to be saved.
    await page.waitForTimeout(dice(5) === 0 ? 1000 : dice(200))
  }
}

/** Into the file as it is at that moment, and into lines in which a person may be writing. */
async function writeAsAgent(page: Page, name: string, words: string[], dice: Dice): Promise<void> {
  for (const word of words) {
    await page.waitForTimeout(dice(600))
    await page.evaluate(
      ([file, put, place, isNew]) => {
        const { disk, reload } = window as unknown as SamplePage
        // Reading, changing and writing happen in one go within the page, so no keystroke can come
        // between them.
        const lines = String(disk.read(file)).split('\n')
        // Only lines with a small letter and without < or & are chosen, which leaves out empty
        // ones.
        const begun = [...lines.keys()].filter((at) => /^[^<&]*[a-z][^<&]*$/.test(lines[at]!))
        const at = begun[place % begun.length]!
        const line = lines[at]!
        // After def one(): the new line is indented by four more spaces; otherwise it keeps the
        // indentation of the line above.
        const next = { csv: `,,,${put}`, py: `${/^ */.exec(line)![0]}${line.endsWith(':') ? '    ' : ''}${put} = 1` }
        // Outside a list the word gets an empty line before it, and so a paragraph of its own.
        const added = next[file.split('.')[1] as 'csv' | 'py'] ?? (line.startsWith('- ') ? `- ${put}` : `\n${put}`)
        if (file.endsWith('.csv') && line.endsWith(',')) lines[at] = line + put
        else if (isNew || !/\.(md|txt)$/.test(file)) lines.splice(at + 1, 0, ...added.split('\n'))
        else lines[at] = `${line} ${put}`
        disk.write(file, lines.join('\n'))
        reload()
      },
      [name, word, dice(1000), dice(2) === 0] as const,
    )
  }
}

type Dice = (sides: number) => number

/** The same throws each time. */
function createDice(start: number): Dice {
  let state = start * 7919
  // A throw lies between 0 and sides - 1. The products stay below 2^53 and are therefore exact.
  // From start 1 the first state is 7919 × 48271 = 382258049, which with eight sides gives 1.
  return (sides) => (state = (state * 48271) % 2147483647) % sides
}
