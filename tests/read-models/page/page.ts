/*
 * Puts four timing functions on window.readModels, each of which builds a LongConversation and
 * answers in milliseconds. Three of them read it by way of openConversation, which stacks session,
 * gateway, workbench session and row projector on the conversation's port, and close that stack
 * before they return. The fourth, readContents, asks the port directly, so its time holds no work
 * of the layers above.
 */
import { systemScheduler } from '../../../renderer/agent-runtime/commands/command-deadline.ts'
import { ConversationCommandGateway } from '../../../renderer/agent-runtime/commands/command-gateway.ts'
import { RuntimeConversationSession } from '../../../renderer/agent-runtime/session/conversation-session.ts'
import { DesktopConversationWorkbenchSession } from '../../../renderer/agent-runtime/open-conversation/desktop-workbench-session.ts'
import { CONVERSATION_ID } from '../../../renderer/conversation/ledger/records.fixture.ts'
import { TimelineRowProjector } from '../../../renderer/conversation/projections/timeline-row-projector.ts'
import { LongConversation } from './long-conversation.ts'
import '../page-controls.ts'

/** About what a read by way of the bridge takes. */
const CONTENT_DELAY_MS = 4
const READS_AT_ONCE = 32

window.readModels = {
  async growAnswer(answers, frames) {
    const conversation = new LongConversation(answers)
    const open = await openConversation(conversation)
    const times: number[] = []
    for (let frame = 0; frame < frames; frame++) {
      // The words are made and the frame awaited before the clock starts, so the time covers only
      // adding them and projecting the rows.
      const words = conversation.nextWords()
      await nextFrame()
      const start = performance.now()
      conversation.add(words)
      await open.change()
      times.push(performance.now() - start)
    }
    // The median is returned, so a few slow frames don't move it: 60 frames give index 30 of the
    // sorted times.
    open.close()
    return times.toSorted((a, b) => a - b)[frames >> 1]!
  },

  async catchUp(records) {
    const conversation = new LongConversation(20)
    const open = await openConversation(conversation)
    const news = Array.from({ length: records }, () => conversation.nextWords())
    let [longest, last] = [0, await nextFrame()]
    conversation.add(...news)
    // Work that blocks the page shows as a gap between frames: frames at 100, 116 and 180 ms make
    // the longest 64.
    while (open.cursor() < records) {
      const time = await nextFrame()
      longest = Math.max(longest, time - last)
      last = time
    }
    open.close()
    return longest
  },

  async open(answers) {
    const conversation = new LongConversation(answers, CONTENT_DELAY_MS)
    const start = performance.now()
    const open = await openConversation(conversation)
    const time = performance.now() - start
    open.close()
    return time
  },

  async readContents(answers) {
    const { references, port } = new LongConversation(answers, CONTENT_DELAY_MS)
    const start = performance.now()
    const waiting = references.values()
    // The lanes share one iterator, so each reference is read by one lane, and a lane takes the
    // next as soon as its read ends.
    const lane = async () => {
      for (const reference of waiting) await port.readContent(reference)
    }
    await Promise.all(Array.from({ length: READS_AT_ONCE }, lane))
    return performance.now() - start
  },
}

/** With everything that lies between the ledger and the rows on the screen. */
async function openConversation({ port }: LongConversation) {
  const session = new RuntimeConversationSession(CONVERSATION_ID, port, {
    idempotencyPrefix: 'bench',
    crypto: { randomUuid: () => crypto.randomUUID(), sha256: () => Promise.reject(new Error('Nothing is sent')) },
    attachmentImporter: { import: () => Promise.resolve([]) },
    interactionResponseAuthority: 'device_user_presence',
  })
  const gateway = new ConversationCommandGateway({ commands: session, reads: session, scheduler: systemScheduler })
  const workbench = new DesktopConversationWorkbenchSession(gateway, CONVERSATION_ID)
  const rows = new TimelineRowProjector()
  let changed = Promise.withResolvers<void>()
  // The rows are projected before the promise resolves, so whoever awaits change() has waited for
  // them too. A new promise then takes its place for the next change.
  workbench.subscribe(({ chatEntries }) => {
    rows.project(chatEntries)
    changed.resolve()
    changed = Promise.withResolvers()
  })
  // Subscribing comes first, so that changes told during the start are projected as well.
  await workbench.start()
  return {
    change: () => changed.promise,
    cursor: () => workbench.snapshot.conversation.replay.cursor,
    close() {
      workbench.close()
      session.close()
    },
  }
}

function nextFrame(): Promise<number> {
  return new Promise((resolve) => requestAnimationFrame(resolve))
}
