/*
 * Measures the ledger without any agent: the benchmark itself begins runs, writes their output and
 * ends them through the journal. It compares opening a long and a short conversation, streaming
 * pieces with bare commits, and opening a conversation whose answer has 10,000 pieces with one
 * that has ten. All of them share one test device, so the later measurements run on a ledger that
 * the earlier ones have filled.
 */
import { randomUUID } from 'node:crypto'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import type { Measure } from '../../scripts/bench/harness.ts'
import { openTestDevice, startConversation, type TestDevice } from './src/conversations.fixture.ts'

/** The ledger of somebody who has talked to the agent for years must feel like a new one. */
export default async function (measure: Measure) {
  const device = openTestDevice()
  const [long, short] = [await conversation(device, 1000), await conversation(device, 40)]
  const open = (id: string) => async () => void (await device.port.getConversationReadBootstrap(id))
  await measure({
    name: 'Opening a conversation of 1,000 turns',
    run: open(long),
    peer: { name: 'one of 40 turns', run: open(short) },
    limit: { ratio: 1.5 },
  })

  const { journal, port, given } = device
  const chat = await startConversation(port)
  const run = await chat.say('Tell me a story')
  journal.begin(run)
  await measure({
    name: '100 pieces of an answer, each on the disk at once',
    // Runs outside of together, unlike the preparations, so that the pieces are not gathered into
    // one step. 100 notes kept one by one are the measure for that.
    run: () => stream(device, run, 100),
    peer: {
      name: '100 bare commits',
      run() {
        for (let commit = 0; commit < 100; commit++) journal.keep(run, 'note', String(commit))
      },
    },
    limit: { ratio: 4 },
  })
  // Emptied in place, because the device holds the same array.
  given.length = 0

  const [endless, begun] = [await answering(device, 10_000), await answering(device, 10)]
  await measure({
    name: 'Opening a conversation after 10,000 pieces of an answer that goes on',
    run: open(endless),
    peer: { name: 'after 10', run: open(begun) },
    limit: { added: 40 },
  })
  device.close()
}

async function answering({ port, journal }: TestDevice, pieces: number): Promise<string> {
  const chat = await startConversation(port)
  const run = await chat.say('Tell me everything')
  // All pieces go to this one output, whereas stream opens a new one for each frame.
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  journal.together(() => {
    journal.begin(run)
    for (let piece = 0; piece < pieces; piece++) journal.openOutput(run, output).write('A few words more. ')
  })
  // The run is left without an end, so the conversation is opened while its answer still goes on.
  return chat.id
}

async function conversation(device: TestDevice, turns: number): Promise<string> {
  const chat = await startConversation(device.port)
  for (let turn = 0; turn < turns; turn++) {
    const run = await chat.say(`Message ${turn}`)
    device.journal.together(() => {
      device.journal.begin(run)
      // Ten outputs a turn, so the conversation of 1,000 turns holds 10,000 of them and that of 40
      // turns 400.
      stream(device, run, 10)
    })
    device.given.length = 0
    device.journal.end(run, { outcome: 'completed' })
  }
  return chat.id
}

/** A new output has its first frame at once. */
function stream({ journal }: TestDevice, run: string, frames: number): void {
  const messageId = randomUUID()
  for (let frame = 0; frame < frames; frame++) {
    const output = { channel: OutputChannel.REASONING_SUMMARY, messageId, outputId: randomUUID() }
    journal.openOutput(run, output).write('A few words more. ')
  }
}
