/** A process to be killed: the home of a project, with an agent, whose lanes lead to whoever has started it. */
import path from 'node:path'
import { openTestDevice, startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import type { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import type { Lane } from '../../platform/agent-device/src/projects/contract.ts'
import { startKeptAgent } from '../../platform/agent-device/src/projects/agent/kept-agent.fixture.ts'
import { openKeptHome } from '../../platform/agent-device/src/projects/home/kept-home.fixture.ts'
import { sendRecord } from '../../platform/agent-device/src/projects/relay/lane-questions.ts'

/**
 * The starter picks the number of a lane, and both sides use it from then on. Messages carry no
 * kind: they are told apart by which key they have.
 */
export type ToHome =
  | { open: number; purpose: LocalHostedLanePurpose; principalId: string }
  | { lane: number; record: Uint8Array }
  | { close: number }

export type FromHome =
  | { binding: Uint8Array; conversation: string }
  | { lane: number; record: Uint8Array }
  | { closed: number }

const [root = '', baseUrl = ''] = process.argv.slice(2)
const device = openTestDevice({ folder: path.join(root, 'ledger') })
const kept = openKeptHome(root, device)
// Only the first process finds no head. Later ones go on with what the killed one left in the
// folder.
if (!kept.store.head()) await kept.addFiles({ 'plan.txt': 'Write' })
kept.begin()
const lanes = new Map<number, { lane: Lane; sent: Promise<void> }>()
const tell = (message: FromHome): void => void process.send!(message)

async function carry(id: number, lane: Lane): Promise<void> {
  try {
    // Receiving fails once the lane has ended. That is the only way out of the loop, and the
    // starter is told so.
    for (;;) tell({ lane: id, record: await lane.receive() })
  } catch {
    tell({ closed: id })
  }
}

process.on('message', (message: ToHome) => {
  if ('open' in message) {
    const lane = kept.home.open(message.purpose, message.principalId)
    lanes.set(message.open, { lane, sent: Promise.resolve() })
    void carry(message.open, lane)
  } else if ('close' in message) lanes.get(message.close)?.lane.close()
  else {
    const open = lanes.get(message.lane)!
    // Records of one lane go one after another, in the order they came. A failure is dropped so
    // that it doesn't block those behind it.
    open.sent = open.sent.then(() => sendRecord(open.lane, message.record)).catch(() => {})
  }
})

/**
 * A conversation from an earlier process is taken up again, so messages sent before and after a
 * kill meet in the same one.
 */
let [conversation] = kept.store.conversations('', 1)
if (conversation === undefined) {
  conversation = (await startConversation(device.port, { workspace_id: kept.workspaceId })).id
  kept.store.addConversation(conversation)
}
const agent = startKeptAgent(device, kept, baseUrl)
// What waits since the last process was handed out before there was an agent.
for (const runId of device.given) agent.work(runId)
// Sent last, because the starter opens lanes only after it: by then the agent is there.
tell({ binding: kept.binding, conversation })
