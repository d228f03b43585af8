import path from 'node:path'
import type { CDPSession, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'
import type { SamplePage } from './page/sample-disk.ts'

const EDITS = Number(process.env['EDITS'] ?? 25)
const SEED = Number(process.env['SEED'] ?? 1)
const FILES = (process.env['FILES'] ?? 'letter.md,notes.txt,table.csv,tool.py').split(',')

let gallery: Gallery
beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

const TEXTS: Record<string, string> = {
  'letter.md': '# Roof\n\nThe old roof leaks in two places.\n\n- slate\n- larch\n\nWe begin on Monday.\n',
  'notes.txt': 'Call Nordlund\nAsk for the colour\n\nWe begin on Monday\n',
  'table.csv': `what,who,ann,agent\n${Array.from({ length: 12 }, (_, row) => `room ${'abcdefghijkl'[row]},tom,,\n`).join('')}`,
  'tool.py': 'def one():\n    a = 1\n    return a\n\n\ndef two():\n    return one()\n',
}

test.each(FILES.flatMap((name) => [false, true].map((withMethod) => [name, withMethod] as const)))(
  '%s, with an input method: %s',
  { timeout: 3_600_000 },
  async (name, withMethod) => {
    const page = await gallery.open('?file=plan.dwg', { reducedMotion: 'reduce' })
    const random = createRandom(SEED)
    await page.evaluate(
      ([name, content]) => {
        const { disk, show } = window as unknown as SamplePage
        disk.add({ name: name!, mimeType: name!.endsWith('.md') ? 'text/markdown' : name!.endsWith('.csv') ? 'text/csv' : 'text/plain', content: content! })
        show(name!)
      },
      [name, TEXTS[name]!],
    )
    const field = page.locator('.ProseMirror, .cm-content, .table-editor textarea').first()
    await field.waitFor()
    await field.focus()
    const log: string[] = []
    const typed: string[] = []
    let isDone = false
    const agent = (async () => {
      const written: string[] = []
      for (let edit = 1; edit <= EDITS || !isDone; edit++) {
        await page.waitForTimeout(random(700))
        if (edit > EDITS) continue
        const word = `a${edit}g`
        written.push(word)
        const pick = [random(1000), random(3)] as const
        const change = await page.evaluate(editAsAgent, [name, word, ...pick] as const)
        log.push(`agent: ${change}`)
      }
      return written
    })()
    const session = await page.context().newCDPSession(page)
    for (let edit = 1; edit <= EDITS; edit++) {
      const word = `p${edit}g`
      typed.push(word)
      log.push(`person: ${await move(page, name, random)} ${word}`)
      await type(page, session, word, withMethod, random)
      if (name.endsWith('.py')) await type(page, session, ' = 1', false, random)
      await page.waitForTimeout(random(10) === 0 ? 1200 : random(200))
    }
    isDone = true
    const wanted = [...typed, ...(await agent)].toSorted()
    const read = () => page.evaluate((name) => String((window as unknown as SamplePage).disk.read(name)), name)
    try {
      expect(await page.locator('.changed-elsewhere').count()).toBe(0)
      await expect.poll(async () => ((await read()).match(/[ap]\d+g/g) ?? []).toSorted(), { timeout: 10_000 }).toEqual(wanted)
      const known = new Set([...(TEXTS[name]!.match(/\w+/g) ?? []), ...wanted])
      expect(((await read()).match(/\w+/g) ?? []).filter((found) => !known.has(found))).toEqual([])
    } catch (error) {
      console.log(log.join('\n'), '\n', await read())
      if (process.env['SHOTS']) await page.screenshot({ path: `${process.env['SHOTS']}/${name}-${withMethod}.png` })
      throw error
    }
    await page.close()
  },
)

/** In the page. Answers what was changed. */
function editAsAgent([name, word, place, kind]: readonly [string, string, number, number]): string {
  const { disk, reload } = window as unknown as SamplePage
  const lines = String(disk.read(name)).split('\n')
  const places = [...lines.keys()].filter((at) => /[a-z]/.test(lines[at]!) && !/<br|&#/.test(lines[at]!))
  const at = places[place % places.length]!
  const line = lines[at]!
  let next: string[]
  if (name.endsWith('.csv')) next = /,$/.test(line) ? [`${line}${word}`] : [line, `room,tom,,${word}`]
  else if (name.endsWith('.py')) next = [line, `${/^\s*/.exec(line)![0]}${line.endsWith(':') ? '    ' : ''}${word} = 1`]
  else if (kind === 0) next = [`${line} ${word}`]
  else if (kind === 1) next = [line.replace(/(\S+)$/, `${word} $1`)]
  else next = name.endsWith('.md') ? (line.startsWith('- ') ? [line, `- ${word}`] : [line, '', word]) : [line, word]
  lines.splice(at, 1, ...next)
  disk.write(name, lines.join('\n'))
  reload()
  return `${JSON.stringify(line)} → ${JSON.stringify(next)}`
}

async function move(page: Page, name: string, random: (most: number) => number): Promise<string> {
  const { keyboard } = page
  if (name.endsWith('.csv')) {
    const row = 2 + random(12)
    const free = page.getByLabel(`C${row}`, { exact: true })
    await free.focus()
    await keyboard.press('End')
    await keyboard.type(' ')
    return `C${row}`
  }
  const steps = random(8)
  for (let step = 0; step < steps; step++) await keyboard.press(random(2) ? 'ArrowUp' : 'ArrowDown')
  await keyboard.press('End')
  const isNewLine = name.endsWith('.py') || random(3) === 0
  await keyboard.press(isNewLine ? 'Enter' : 'Space')
  return isNewLine ? 'a new line' : 'behind a line'
}

async function type(page: Page, session: CDPSession, text: string, withMethod: boolean, random: (most: number) => number) {
  if (!withMethod) return page.keyboard.type(text, { delay: random(60) })
  for (let length = 1; length <= text.length; length++) {
    const composed = { text: text.slice(0, length), selectionStart: length, selectionEnd: length }
    await session.send('Input.imeSetComposition', composed)
    await page.waitForTimeout(random(60))
  }
  await session.send('Input.insertText', { text })
}

/** The same numbers each time. */
function createRandom(start: number) {
  let state = start * 7919 + 17
  return (most: number) => {
    state = (state * 48271) % 2147483647
    return state % most
  }
}
