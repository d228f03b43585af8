import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test, vi } from 'vitest'
import { type Application, createApplication } from '../../application/application.ts'
import { openTestAgent, routeTo, type TestAgent } from '../../loop/agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

const look = call('computer_use_observe', { window: '7' })
const click = call('computer_use_act', { action: 'click', point: { x: 10, y: 20 }, window: '7' })

/** A screen with one window, of which pictures are half as large. */
async function openComputer(options: { mode?: string; isChosen?: boolean } = {}) {
  const { mode = 'full_access', isChosen = true } = options
  const asked: [command: string, payload: unknown][] = []
  const answers: Record<string, unknown> = {
    computer_use_list_windows: [{ id: '7', appName: 'Notes', title: 'Lamps', isFocused: true, isMinimized: false }],
    computer_use_capture_frame: {
      frameUrl: 'picture:frame',
      framePath: '/gone.png',
      width: 400,
      height: 300,
      globalX: 100,
      globalY: 50,
      logicalWidth: 800,
      logicalHeight: 600,
    },
    computer_use_perform_action: { status: 'ok', appName: 'Notes' },
  }
  const application: Application = {
    ...createApplication(),
    offers: () => true,
    isComputerChosen: () => isChosen,
    async call<Reply>(command: string, payload: object) {
      asked.push([command, payload])
      return answers[command] as Reply
    },
  }
  agent = await openTestAgent({ mode, application, turns: [[click], [look], [click]] })
  const see = (vision: boolean) => ({ model_selection: routeTo(agent.provider, 'openai', { vision }) })
  return { asked, see }
}

test('points of the latest picture are found on the screen', async () => {
  const { asked, see } = await openComputer()
  const run = await agent.ask('Look', see(true))
  const { calls } = await agent.outcome(run)
  expect(calls.map(({ status }) => status)).toEqual(['failed', 'completed', 'completed'])
  expect(calls[1]!.result).toMatchObject({ screenshot: 'picture:frame', app: 'Notes', window_title: 'Lamps' })
  expect(asked).toEqual([
    ['computer_use_list_windows', {}],
    ['computer_use_capture_frame', { request: { scopeType: 'window', windowId: '7', maxWidth: 1280 } }],
    ['computer_use_perform_action', { request: { action: 'click', point: { x: 120, y: 90 }, windowId: '7' } }],
  ])
})

test('whoever trusts the agent is asked all the same, in words that say where something happens', async () => {
  const { asked, see } = await openComputer({ mode: 'trusted' })
  await agent.ask('Look', see(true))
  expect((await agent.question()).prompt).toMatchObject({ description: 'click at 10, 20' })
  expect(asked).toEqual([])
  await agent.decide('approve')
  await vi.waitFor(async () =>
    expect((await agent.question()).prompt).toMatchObject({ description: 'click in Notes: “Lamps”' }),
  )
})

test.each([
  [{ isChosen: false }, true],
  [{}, false],
])(
  'where the user hasn’t chosen it, or the model sees nothing, there is no computer: %j %j',
  async (options, vision) => {
    const { see } = await openComputer(options)
    await agent.ask('Look', see(vision))
    expect(JSON.stringify(agent.provider.requests[0]!.body.tools)).not.toContain('computer_use')
  },
)
