/**
 * A process to be killed: an agent that begins a presentation, counts on in its title, publishes it and opens it again,
 * without an end. Whatever counts as done is told on the standard output first thing.
 */
import { writeSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { openTestDevice, requestTool, userOf } from '../../conversations.fixture.ts'
import { createDrafts } from '../../presentations/drafts.ts'
import { createTemplateFiles } from '../../presentations/template-files.ts'
import { TEST_CALL } from '../tools.fixture.ts'
import type { AuthorAnswer } from './author-answers.ts'
import { GUIDE_NOTE } from './presentation-guide.ts'
import { createPresentationTools } from './presentation-tools.ts'
import { UNSEEN } from './unseen-decks.fixture.ts'

/**
 * The order must match the arguments with which the test starts this process.
 */
const [folder = '', conversationId = '', presentations = ''] = process.argv.slice(2)
const device = openTestDevice({ folder })
const { journal, ledger, port } = device
const workplace = { folder: null, ownFolder: path.join(folder, 'own'), commandPath: '' }
await mkdir(workplace.ownFolder, { recursive: true })

const { tools } = createPresentationTools({
  ...device,
  drafts: createDrafts(ledger, workplace.ownFolder),
  templates: createTemplateFiles(presentations, { list: () => [], fileOf: () => undefined }),
  ...UNSEEN,
  guide: async () => '',
})

const runId = await userOf(port, conversationId).say('Count')
journal.begin(runId)
// Marks the guide as already given to the conversation, so that the steps can start without asking
// for it.
journal.keep(conversationId, GUIDE_NOTE, '')
const [tool] = tools({
  conversationId,
  runId,
  folder: null,
  canSee: false,
  isSubAgent: false,
  isUnattended: false,
  isForMessenger: false,
  isShared: false,
})

/**
 * Plays the part of the agent loop for one call: it requests and starts the invocation in the
 * journal, runs the tool, then commits.
 */
async function use(operation: string, parameters: object = {}): Promise<AuthorAnswer> {
  const invocationId = requestTool(journal, runId)
  const value = { invocationId: { value: invocationId } }
  const call = { ...TEST_CALL, conversationId, runId, invocationId }
  journal.append(runId, { case: 'toolInvocationStarted', value })
  const result = (await tool!.run({ operation, parameters }, workplace, call)) as AuthorAnswer
  // The draft's change and the success of the call go into one `together`. Apart, a kill between
  // them could leave one without the other, and the next process would start from a half-done
  // step.
  journal.together(() => {
    tool!.commit!(result, call)
    journal.append(runId, { case: 'toolInvocationSucceeded', value })
  })
  return result
}

/** Where the last process has come to: the draft counts, or else what is published. */
async function resume(): Promise<number> {
  // Looks for a draft of any conversation, which is enough because the test starts a single one in
  // this folder.
  const isOpen = device.store.first('SELECT 1 FROM presentation_draft') !== undefined
  const isPublished = device.artifacts.ofConversation(conversationId).length > 0
  if (!isOpen && !isPublished) {
    // Beginning is not told on the output: the first line is that of the first edit, “1”.
    await use('begin', { title: 'Count', operations: [{ page: { layout: 'cover', title: '0' } }] })
    return 0
  }
  // Reading leaves an open draft as it is, while opening makes one from the published version.
  // Either way the edits that follow have a draft to work on.
  const { value } = await use(isOpen ? 'read' : 'open')
  return Number((value as { pages: { title: string }[] }).pages[0]!.title)
}

let count = await resume()
for (;;) {
  // Two edits come before each publication, so the published numbers differ: from 0 it publishes
  // 2, then 4; resumed at 3, it publishes 5.
  for (let step = 0; step < 2; step++) {
    await use('edit', { operations: [{ action: 'set', page_id: '1', page: { title: String(count + 1) } }] })
    count += 1
    // Written synchronously and after the step was kept, so a told number is never ahead of the
    // disk.
    writeSync(1, `${count}\n`)
  }
  await use('publish')
  writeSync(1, `published ${count}\n`)
  await use('open')
}
