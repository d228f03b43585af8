import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { ApiFormat } from '@quillstead/test-model-provider/formats'
import { call, type Turn } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test } from 'vitest'
import { openTestAgent, routeTo, type TestAgent } from '../agent-loop.fixture.ts'
import { anthropic } from './anthropic.fixture.ts'
import { deepseek, groq, mistral, moonshot, openrouter, qwen, xai, zhipu } from './chat-providers.fixture.ts'
import { google } from './google.fixture.ts'
import { openai } from './openai.fixture.ts'
import type { Deed, StrictProvider } from './strict-provider.fixture.ts'

interface Preset {
  provider_id: string
  api_format: ApiFormat
  models: { id: string; reasoning_efforts?: string[] }[]
}

const STRICT: Readonly<Record<string, StrictProvider | undefined>> = {
  openai: openai(),
  anthropic: anthropic(),
  google: google(),
  xai,
  mistral,
  deepseek,
  moonshot,
  qwen,
  zhipu,
  groq,
  openrouter,
}

const CATALOG = path.join(import.meta.dirname, '../../../../../resources/model-preset-catalog.json')
const { providers } = JSON.parse(await readFile(CATALOG, 'utf8')) as { providers: Preset[] }

let agent: TestAgent
afterEach(() => agent.close())

test.each(providers)('$provider_id: work gets done with each effort, behind that of another model', async (preset) => {
  const { provider_id, api_format: format, models } = preset
  const provider = STRICT[provider_id]!
  let deeds: Deed[] = []
  agent = await openTestAgent({
    format,
    turns(request): Turn {
      const { model, tools } = request.body
      if (model === 'another')
        return JSON.stringify(request.body).includes('tool_call_id') ? ['Fine.'] : [call('list_directory')]
      const objection = provider.objection(request)
      if (objection) return [objection]
      return tools ? provider.write(deeds.shift()!, request) : ['I have no tools.']
    },
  })
  const ask = (text: string, model_id: string, reasoning_effort?: string) =>
    agent.ask(text, { model_selection: routeTo(agent.provider, format, { model_id }), reasoning_effort })
  await ask('Look around', 'another')

  // The first model that has it, for each effort.
  const efforts = new Map(
    models.toReversed().flatMap(({ id, reasoning_efforts = [] }) => reasoning_efforts.map((effort) => [effort, id])),
  )
  for (const [effort, model] of [[undefined, models[0]!.id] as const, ...efforts]) {
    const write = (name: string): Deed => ({
      thought: 'I write.',
      does: ['write_file', { path: `${name}-${effort}`, content: name }],
    })
    deeds = [{ thought: 'I look.', does: ['list_directory', {}] }, write('one'), { thought: 'Fine.', does: 'Done.' }]
    deeds.push(write('two'), { thought: 'Fine.', does: 'Also done.' })
    const said = [await ask('Write one', model, effort), await ask('Write another', model, effort)].map((run) =>
      agent.outcome(run),
    )
    expect((await Promise.all(said)).map((outcome) => outcome.said)).toEqual([['Done.'], ['Also done.']])
    for (const name of ['one', 'two']) {
      expect(await readFile(path.join(agent.workspace, `${name}-${effort}`), 'utf8')).toBe(name)
    }
  }
})
