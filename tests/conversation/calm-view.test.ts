import { call, pause, think, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { expect, test } from 'vitest'
import { hears, isAsked, openChatForAll, say, type Window } from './chat-window.ts'

/** As people read it: bit by bit. */
const slowly = (count: number, part: (index: number) => Turn[number], milliseconds = 15) =>
  Array.from({ length: count }, (_, index) => [part(index), pause(milliseconds)]).flat()
const thoughts = () => slowly(40, (index) => think(`Path number ${index} along the coast has its own tides. `))
const words = (count: number) => slowly(count, (index) => `Word ${index} is here and says a little. `)
const rows = slowly(11, (index) => `| ${index} | ${'name '.repeat(index + 1)} | ${'a note '.repeat(index % 5)} |\n`, 60)
const file = (name: string) => call('write_file', { path: name, content: name })
const question = { kind: 'single_select', title: 'Which day?', options: [{ value: 'a', label: 'Monday' }] }

const STEPS: Turn[] = [
  [...thoughts(), ...words(12), '\n\n', file('Tides.txt'), file('Paths.txt')],
  [...thoughts(), ...words(6), '\n\n| A | B | C |\n|---|---|---|\n', ...rows, '\n\n', ...words(6), '\n\n'],
]

function answer({ body: { messages } }: ReceivedRequest): Turn {
  const last = messages.findLastIndex(({ role }) => role === 'user')
  const step = messages.slice(last).filter(({ role }) => role === 'assistant').length
  if (step === 0) return STEPS[0]!
  if (step === 1) return [...STEPS[1]!, call('interaction_request', question)]
  return [...thoughts(), ...words(3), '\n\nDone.']
}

const chat = openChatForAll({ turns: answer })
/** What may go away below the text without anybody minding. */
const LINE = 26

test('while an answer comes in, what is read is only pushed up, and a table settles once', async () => {
  const { user } = await chat()
  await say(user, 'Before')
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  await watchTexts(user)
  await say(user, 'Now')
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  const { drops, columns } = await user.page.evaluate<{ drops: number[]; columns: number }>('watched')
  expect(drops.filter((drop) => drop > LINE)).toEqual([])
  expect(columns).toBeLessThanOrEqual(2)
})

/** Notes with each frame by how much a text in view has fallen, and how often a table of several rows changes its columns. */
async function watchTexts({ page }: Window): Promise<void> {
  await page.evaluate(`(() => {
    window.watched = { drops: [], columns: 0 }
    let frames = [new Map(), new Map(), new Map()]
    const widths = new Map()
    const look = () => {
      const now = new Map()
      for (const text of document.querySelectorAll('[data-timeline-entry-id] :is(p, td), .user-message')) {
        const { top, height } = text.getBoundingClientRect()
        if (height > 0 && top > 0 && top < innerHeight) now.set(text, top)
      }
      // What is put right before it is drawn, nobody sees: it may be found in one frame, but not in two.
      const drop = Math.max(0, ...[...now].map(([text, top]) => {
        const [first = top, second = top, third = top] = frames.map((frame) => frame.get(text))
        return Math.min(third, top) - Math.max(first, second)
      }))
      if (drop > 2) watched.drops.push(Math.round(drop))
      frames = [...frames.slice(1), now]
      for (const table of document.querySelectorAll('[data-timeline-entry-id] table')) {
        if (table.rows.length < 3) continue
        const width = [...table.rows[0].cells].map((cell) => Math.round(cell.getBoundingClientRect().width)).join()
        if (widths.has(table) && widths.get(table) !== width) watched.columns += 1
        widths.set(table, width)
      }
      requestAnimationFrame(look)
    }
    look()
  })()`)
}
