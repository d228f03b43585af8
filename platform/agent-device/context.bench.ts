/*
 * Times the way from a user's message to the request that the agent loop sends to the model, in a
 * conversation of 2,000 messages and in one of 20. The real loop works on a test device, while a
 * test provider answers with one short text and notes when it was asked. Both sides share that one
 * note, so messages must go one after another.
 */
import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import type { Measure } from '../../scripts/bench/harness.ts'
import { openTestDevice, startConversation } from './src/conversations.fixture.ts'
import { createAgentLoop } from './src/loop/agent-loop.ts'
import { createModelWindows } from './src/loop/context/model-windows.ts'
import { createWorkplaces } from './src/tool-contract/workplaces.ts'

/** How soon the model is asked must not depend on how much has been said before. */
export default async function (measure: Measure) {
  const ownFolder = await mkdtemp(path.join(tmpdir(), 'context-'))
  let askedAt = 0
  const provider = await createTestModelProvider({
    format: 'openai',
    turns() {
      askedAt = performance.now()
      return ['Noted.']
    },
  })
  const device = openTestDevice()
  const { journal, port, store, experiences, skills } = device
  const unread = async () => ({ error: 'There are no files here.' })
  const loop = createAgentLoop({
    journal,
    credentials: {
      resolve: async () => ({ value: 'key', leaseId: 'lease' }),
      hasKey: () => true,
      connections: () => null,
      reportResult: async () => {},
    },
    toolSources: [],
    chosenTools: () => [],
    texts: { document: unread, picture: unread, page: unread },
    experiences,
    skills,
    windows: createModelWindows(store),
    workplaces: createWorkplaces(ownFolder),
    log: { info() {}, warn: console.warn },
  })
  // The loop is made with the journal, so the journal can get its worker only afterwards, and must
  // have it before the first message.
  journal.assign(loop)
  const model_selection = {
    route_kind: 'device_direct',
    connection_id: 'bench',
    model_id: TEST_MODEL,
    provider: { base_url: provider.baseUrl, api_format: 'openai' },
    credential_ref: 'key',
    vision: false,
  }

  /** Answers the milliseconds from a message to the request that it leads to. */
  async function say(chat: Awaited<ReturnType<typeof startConversation>>): Promise<number> {
    const saidAt = performance.now()
    const run = await chat.say('A few words about this and that.', randomUUID(), { model_selection })
    // Waits for the whole run, though only the time up to the request counts. By then askedAt
    // surely belongs to this message, and the next one finds the conversation at rest.
    while (journal.read(run).status !== 'completed') await new Promise((resolve) => setTimeout(resolve, 1))
    return askedAt - saidAt
  }

  async function conversation(messages: number) {
    const chat = await startConversation(port)
    // A message and its answer count as two, so 2,000 messages take 1,000 rounds and 20 take ten.
    for (let said = 0; said < messages; said += 2) await say(chat)
    return chat
  }

  const [long, short] = [await conversation(2000), await conversation(20)]
  await measure({
    name: 'From a message to its model, after 2,000 messages',
    run: () => say(long),
    peer: { name: 'after 20', run: () => say(short) },
    limit: { ratio: 3 },
  })
  // The loop ends first, as it uses the journal of the device and the provider until then.
  await loop.close()
  device.close()
  await provider.close()
  await rm(ownFolder, { recursive: true, force: true })
}
