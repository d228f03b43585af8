/*
 * Checks how results of sound, browser, computer and image tools turn into blocks for display. A
 * made-up call supplies the tool's name and a raw value stands for its answer, and the block
 * builder of the family gets both. A builder answers null when the call or the value gives it
 * nothing to show. Most expectations are partial, so a block may carry more members than are
 * listed here.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import { audioResultBlocks } from './audio.ts'
import { browserToolBlocks } from './browser.ts'
import { computerResultCandidates, computerUseResultBlocks } from './computer.ts'
import { visionResultBlocks } from './vision.ts'

// Titles such as Tab 1 and Active are compared as English words, so the locale must be set before
// the first test.
beforeAll(() => setInterfaceLocale('en-US'))

// A list of expected blocks must match in length and order, though each block may have further
// members. Null means that no block is made at all, as for an empty record or for speak with a
// bare path and no voice flag.
test.each<[string, unknown, object[] | null]>([
  ['tts', { provider: 'p' }, [{ kind: 'keyValues', rows: [{ key: 'provider', value: 'p' }] }]],
  ['speak', '[[audio_as_voice]] MEDIA: /a b/c.mp3\nx', [{ kind: 'audio', title: 'c.mp3', path: '/a b/c.mp3' }]],
  ['speak', { path: '/a.mp3' }, null],
  ['speak', { path: 'file:///a%20b.mp3', voice_compatible: true }, [{ path: '/a b.mp3' }]],
  ['tts', { url: 'https://a.test/b.ogg?x=1' }, [{ title: 'b.ogg', source: 'https://a.test/b.ogg?x=1' }]],
  ['tts', { success: false, error: 'No voice' }, [{ kind: 'keyValues' }, { text: 'No voice', tone: 'error' }]],
  ['tts', {}, null],
])('the sound of %s with %j', (name, value, expected) => {
  const blocks = audioResultBlocks(aCall(name), value)
  if (expected) expect(blocks).toMatchObject(expected)
  else expect(blocks).toBeNull()
})

test('the browser shows pages, tabs and logs', () => {
  const browser = (name: string, value: unknown) => browserToolBlocks(aCall(`browser_${name}`), value)
  expect(browser('snapshot', { snapshot: 'page', message: 'page' })).toEqual([
    { kind: 'document', titleKey: 'snapshot', content: 'page' },
  ])
  // The first tab has neither title nor address and is named by its position, Tab 1, while the
  // second falls back to its address.
  expect(browser('tabs', { tabs: [{ active: true }, { url: 'https://a.test' }] })).toMatchObject([
    { items: [{ title: 'Tab 1', meta: ['Active'] }, { title: 'https://a.test' }] },
  ])
  expect(browser('console', { logs: ['a', { level: 'warn' }], output: 'b' })).toMatchObject([
    { titleKey: 'consoleLogs', count: 2 },
    { kind: 'code', text: 'b' },
  ])
  expect(browser('click', { success: true, url: 'https://a.test' })).toMatchObject([{ rows: { length: 2 } }])
  expect(browser('click', 'done')).toEqual([{ kind: 'text', text: 'done' }])
  expect(browserToolBlocks(aCall('browse'), {})).toBeNull()
})

test('of all readings of the computer the one that tells the most is shown', () => {
  const computer = (value: unknown) => computerUseResultBlocks(aCall('computer_use'), value)
  // The answer is JSON text under data with the real record one level further in, so both layers
  // must be opened to reach the screenshot.
  const wrapped = { data: JSON.stringify({ result: { screenshot: '/s.png', width: 2, height: 3 } }) }
  expect(computer(wrapped)).toMatchObject([{ rows: [{ value: '2 x 3' }] }, { kind: 'image', source: '/s.png' }])
  expect(computer({ status: 'ok' })).toMatchObject([{ kind: 'keyValues' }])
  expect(computer({ odd: 1 })).toMatchObject([{ kind: 'document', title: 'Result', content: '{\n  "odd": 1\n}' }])
  // The second control is empty and gets #2 from its position, while the first keeps its own index
  // 3. Two listed out of a stated total of 9 give 2/9.
  const controls = [{ index: 3, role: 'button', label: 'OK', bounds: [1, 2] }, {}]
  expect(computer({ elements: controls, total_elements: 9 })).toMatchObject([
    { rows: [{ value: '2/9' }] },
    { count: 9, items: [{ title: '#3 button OK', meta: ['bounds 1, 2'] }, { title: '#2' }] },
  ])
  expect(computer('[Showing verbose tail; omitted 12 lines / 340 chars]  end')).toMatchObject([
    { rows: [{ value: '12 lines / 340 characters' }] },
    { title: 'Screen', content: 'end' },
  ])
  expect(computerUseResultBlocks(aCall('compute'), {})).toBeNull()
})

test('an answer that wraps itself too often is read as far as it goes', () => {
  // Fifty thousand nested wrappers would exhaust the stack of a reader that recursed without a
  // limit. The number of readings must stay small, and one block must still come out.
  const deep = JSON.parse(`${'{"data":'.repeat(50_000)}1${'}'.repeat(50_000)}`)
  expect(computerResultCandidates(aCall('computer'), deep).length).toBeLessThan(50)
  expect(computerUseResultBlocks(aCall('computer'), deep)).toHaveLength(1)
})

test('images are described', () => {
  expect(visionResultBlocks(aCall('vision.analyze@4'), { caption: 'A roof' })).toMatchObject([{ content: 'A roof' }])
  expect(visionResultBlocks(aCall('vision_analyze'), {})).toBeNull()
})
