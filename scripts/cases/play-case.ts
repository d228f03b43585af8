/*
 * Plays a script with a real assistant, whose model is a local test provider that hands out the
 * scripted turns. It writes the case's files into the workspace, connects the model and says the
 * request. Then it reads the ledger of the conversation back and folds the events of each tool
 * call into one step.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { encodeAgentLedgerCursor } from '../../packages/agent-runtime-product-client/src/ledger-cursor.ts'
import type { ProductLedgerRecord, ProductRecordPage } from '../../packages/types/src/ledger-records.ts'
import { createTestModelProvider, TEST_MODEL } from '../../platform/test-model-provider/server.ts'
import { contentRefOf } from '../../renderer/conversation/ledger/wire-readers.ts'
import { type Assistant, startAssistant } from '../talk/assistant.ts'
import { say } from '../talk/conversation.ts'
import { connectModel } from '../talk/model.ts'
import type { CaseScript } from './case.ts'

export interface PlayedCase {
  steps: PlayedStep[]
  /** The agent's own folder, as it has left it. */
  workspace: string
}

export interface PlayedStep {
  id: string
  tool: string
  arguments: { [name: string]: unknown }
  result: { [name: string]: unknown }
  /** Of slides, as PNGs. */
  pictures: Buffer[]
}

/** Has the agent do it all with its own tools, in an empty folder, while the script speaks for the model. */
export async function playCase(script: CaseScript, folder: string): Promise<PlayedCase> {
  // A copy, because the provider takes turns off the list. `script.turns` must stay whole for
  // `caseDocument`, which reads it later.
  const turns = [...script.turns]
  const provider = await createTestModelProvider({ format: 'openai', turns: () => turns.shift()! })
  const assistant = await startAssistant(folder)
  try {
    const workspace = assistant.workspaceRoots[0]!.path
    for (const [name, text] of Object.entries(script.files)) {
      // Names may contain folders, and several files may share one.
      await mkdir(path.dirname(path.join(workspace, name)), { recursive: true })
      await writeFile(path.join(workspace, name), text)
    }
    const model = { model_id: TEST_MODEL, provider: { base_url: provider.baseUrl, api_format: 'openai' } }
    await connectModel(assistant, model, 'played')
    await say(assistant, script.request, NOBODY)
    // Leftover turns mean that the conversation ended early. Without this check, a half-played
    // case would pass for a complete one.
    if (turns.length > 0) throw new Error(`The agent has ended before the script of ${script.id}`)
    // The steps have to be read before `finally` stops the runtime, hence the `await` here.
    return { steps: await readSteps(assistant), workspace }
  } finally {
    await assistant.runtime.stop()
    await assistant.close()
    // Closed last, so that the model can still be reached while the runtime is stopping.
    await provider.close()
  }
}

/** Whatever is played must need no answer. */
const NOBODY = {
  print: () => {},
  // A question rejects at once, instead of waiting for an answer that nobody gives.
  ask: (question: string) => Promise.reject(new Error(`The agent asks: ${question}`)),
  stopped: new AbortController().signal,
  [Symbol.dispose]: () => {},
}

async function readSteps(assistant: Assistant): Promise<PlayedStep[]> {
  const port = assistant.port()
  const load = async (reference: unknown) => Buffer.from(await port.readContent(contentRefOf(reference)!))
  const loadObject = async (reference: unknown) =>
    JSON.parse((await load(reference)).toString()) as PlayedStep['result']
  // Keyed by invocation and filled on request, so steps keep the order in which they were
  // requested, even if results of one turn arrive in another order.
  const steps = new Map<string, PlayedStep>()
  for (const { payload } of await allRecords(assistant)) {
    if (payload.kind !== 'domain_event' || !payload.event_type.startsWith('tool_invocation_')) continue
    const { event_type: type, data } = payload
    const { value: id } = data['invocation_id'] as { value: string }
    if (type === 'tool_invocation_requested') {
      const { key: tool } = data['tool_ref'] as { key: string }
      steps.set(id, { id, tool, arguments: await loadObject(data['request_ref']), result: {}, pictures: [] })
    } else if (type === 'tool_invocation_succeeded') {
      // Previews leave the result and become pictures in the same order, on which the pairing with
      // page titles depends.
      const { previews = [], ...result } = await loadObject(data['result_ref'])
      const pictures = await Promise.all((previews as { image: unknown }[]).map(({ image }) => load(image)))
      Object.assign(steps.get(id)!, { result, pictures })
    } else if (type === 'tool_invocation_failed') {
      // One failed step ends the whole playing, with its diagnosis in the message.
      throw new Error(`A step has failed: ${String(await load(data['diagnostic_result_ref']))}`)
    }
  }
  return [...steps.values()]
}

async function allRecords({ port, notes }: Assistant): Promise<ProductLedgerRecord[]> {
  const id = notes.conversationId!
  const found: ProductLedgerRecord[] = []
  for (let hasMore = true; hasMore;) {
    // The number of records found so far serves as the position to go on from: 0 at first, 50
    // after a page of 50. This relies on sequence numbers that start at 1 and have no gaps.
    const position = { conversation_id: id, home_epoch: '1', after_conversation_seq: String(found.length) }
    const page = (await port().listRecords(id, encodeAgentLedgerCursor(position), undefined)) as ProductRecordPage
    found.push(...page.records)
    hasMore = page.has_more
  }
  return found
}
