import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { emptyPicture } from '../../attachments/documents.fixture.ts'
import { openTestAgent, routeTo, type TestAgent } from '../agent-loop.fixture.ts'
import { anthropic } from './anthropic.fixture.ts'
import type { Deed } from './strict-provider.fixture.ts'

let agent: TestAgent
afterEach(async () => {
  vi.useRealTimers()
  await agent.close()
})

const LIST: Deed['does'] = ['list_directory', {}]
const look = (number: number): Deed['does'] => ['read_file', { path: `${number}.png` }]
const DAY_MS = 24 * 60 * 60 * 1000

// Its models lose their thoughts, or refuse to go on, as soon as a word before them has changed.
test.each<[string, Deed['does'][][]]>([
  [
    'days',
    [
      [LIST, 'Done.'],
      [LIST, 'Done.'],
      [LIST, 'Done.'],
    ],
  ],
  [
    'pictures',
    [
      [look(1), look(2), look(3), look(4), 'Done.'],
      [LIST, 'Done.'],
    ],
  ],
  [
    'a restart',
    [
      [LIST, 'Done.'],
      [LIST, 'Done.'],
    ],
  ],
])('what a model has thought stays good over %s', async (what, messages) => {
  const strict = anthropic()
  const deeds = messages.flat()
  let refusals = 0
  agent = await openTestAgent({
    format: 'anthropic',
    turns(request) {
      const objection = strict.objection(request)
      refusals += Number(objection !== null)
      return objection ? [objection] : strict.write({ thought: 'Hm.', does: deeds.shift()! }, request)
    },
  })
  for (const number of [1, 2, 3, 4]) {
    await writeFile(path.join(agent.workspace, `${number}.png`), emptyPicture(10, number))
  }
  const seeing = { model_selection: routeTo(agent.provider, 'anthropic', { vision: true }) }
  for (const [index] of messages.entries()) {
    if (what === 'days') vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + index * DAY_MS })
    if (what === 'a restart') await agent.restart()
    expect(await agent.outcome(await agent.ask(`Go on, ${index}`, seeing))).toMatchObject({ said: ['Done.'] })
  }
  expect(refusals).toBe(0)
})
