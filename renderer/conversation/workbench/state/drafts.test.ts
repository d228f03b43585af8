/*
 * Tests drafts from the composer's state down to both places where they are kept: localStorage,
 * which is written at once, and the journal in a simulated IndexedDB, which is written a little
 * later. Each opened screen gets its own store and journal unless it is handed those of another,
 * so several screens act as several windows or as a page after a reload. They meet only through
 * the shared storage and the events between them. Tests therefore wait or flush wherever the
 * journal or another window has to answer.
 */
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import type {
  ComposerAttachment,
  PendingComposerAttachment,
} from '../../../agent-runtime/open-conversation/composer-attachments.ts'
import { createDraftJournal } from './draft-journal.ts'
import { createDraftStore, DRAFT_LIFETIME_MS } from './draft-store.ts'
import { createDrafts } from './drafts.ts'
import { type DraftStateInputs, useConversationWorkbenchDraftState } from './use-draft-state.ts'

const screens: (() => void)[] = []
beforeEach(() => localStorage.clear())
afterEach(() => {
  // Takes the list empty while it stops the screens, so none is stopped again after the next test.
  for (const leave of screens.splice(0)) leave()
})

function readyFile(id: string): ComposerAttachment {
  return { id, name: `${id}.txt`, mediaType: 'text/plain', size: 3, status: 'ready' }
}

const noFiles = async (): Promise<PendingComposerAttachment[]> => []

/** The screen of a conversation. Each goes on from what the last one has left. */
function openScreen({ scope = 'new', drafts = createDrafts(), pickAttachments = noFiles } = {}) {
  // Setting the place alone is how a new conversation gets its id, while go also restores and
  // stands for a user who moves elsewhere.
  const place = ref(scope)
  const ownerId = ref('mara')
  const errorMessage = ref('')
  const runtime: DraftStateInputs['runtime'] = {
    pickAttachments,
    importAttachments: async (files) => files.map(({ name }) => readyFile(name)),
  }
  const screen = effectScope()
  const state = screen.run(() =>
    useConversationWorkbenchDraftState({
      scope: () => place.value,
      ownerId: () => ownerId.value,
      runtime,
      errorMessage,
      drafts,
    }),
  )!
  state.restore()
  screens.push(() => screen.stop())
  const shown = () => [state.draft.value, ...state.attachments.value.map(({ id, status }) => `${id} ${status}`)]
  const go = (to: string) => {
    place.value = to
    state.restore()
  }
  return { ...state, place, ownerId, errorMessage, drafts, shown, go, leave: () => screen.stop() }
}

/** A chosen file whose end the test decides. */
function slowFile(id: string) {
  // Nothing is ready until the test resolves or rejects this promise, so it can move or close the
  // screen in between.
  const outcome = Promise.withResolvers<ComposerAttachment>()
  const pending: PendingComposerAttachment = {
    attachment: { ...readyFile(id), status: 'uploading' },
    prepare: vi.fn(() => outcome.promise),
    cancel: vi.fn(async () => {}),
  }
  return { pending, ...outcome }
}

test('keeps what was written for whoever wrote it, where they wrote it', () => {
  const screen = openScreen({ scope: 'roof' })
  // Spaces are not an empty draft and have to survive leaving.
  screen.draft.value = '  '
  screen.go('kitchen')
  expect(screen.shown()).toEqual([''])
  screen.draft.value = 'Measure it'
  screen.ownerId.value = 'tom'
  expect(screen.shown()).toEqual([''])
  screen.ownerId.value = 'mara'
  expect(screen.shown()).toEqual(['Measure it'])
  screen.leave()
  expect(openScreen({ scope: 'roof' }).shown()).toEqual(['  '])
})

test('what is on the screen stays, whatever another window does with its copy', () => {
  const screen = openScreen({ scope: 'roof' })
  screen.draft.value = 'Slate'
  const key = Object.keys(localStorage).find((item) => item.includes('roof'))!
  localStorage.removeItem(key)
  // A window gets no storage event for its own changes, so the test sends the one that another
  // window would cause.
  window.dispatchEvent(new StorageEvent('storage', { key, newValue: null }))
  screen.leave()
  expect(openScreen({ scope: 'roof' }).shown()).toEqual(['Slate'])
})

test('a message that was sent in one window is no draft in another one, unless that holds other words', async () => {
  const [sending, copy, other] = [openScreen(), openScreen(), openScreen()]
  const sent = { text: 'Hello', attachments: [readyFile('a')] }
  for (const screen of [sending, copy, other]) {
    screen.draft.value = sent.text
    screen.attachments.value = sent.attachments
  }
  // All three share one stored draft, but this screen now shows more than was sent.
  other.draft.value = 'Hello you'
  sending.removeSent('new', sent)
  // The news reaches other windows later, hence the wait. The sender itself is done at once.
  await vi.waitFor(() => expect(copy.shown()).toEqual(['']))
  expect(other.shown()).toEqual(['Hello you', 'a ready'])
})

test('words that somebody has just begun in one window stay, though another one sends a message with the same', async () => {
  const sending = openScreen()
  sending.draft.value = 'The roof leaks'
  // Both open with the stored words. The copy leaves them as they are, while the other is typed
  // in. "The roof leaks" and "The" both begin the sent message, so the beginning alone can't
  // decide: only the words nobody has touched here may go.
  const [copy, begun] = [openScreen(), openScreen()]
  sending.draft.value = 'The roof leaks, and so does the tap'
  begun.draft.value = 'The'
  sending.removeSent('new', { text: sending.draft.value, attachments: [] })
  await vi.waitFor(() => expect(copy.shown()).toEqual(['']))
  expect(begun.shown()).toEqual(['The'])
})

test('what another window has left in the same place outlives a message that is sent from there', async () => {
  const [sending, other] = [openScreen(), openScreen()]
  const sent = { text: 'A question', attachments: [] }
  sending.draft.value = sent.text
  // Overwrites the stored question, as both screens use the same item. Sending must then compare
  // the words before it clears anything.
  other.draft.value = 'A long letter'
  other.leave()
  sending.removeSent('new', sent)
  expect(openScreen().shown()).toEqual(['A long letter'])

  // It comes back there only after the message has gone.
  const late = openScreen()
  late.draft.value = sent.text
  late.removeSent('new', sent)
  late.carryPresentationTemplate('roof')
  const open = openScreen()
  open.draft.value = 'Another letter'
  late.place.value = 'roof'
  // The late screen is flushed last, so an empty draft it had wrongly noted for the old place
  // would win in the journal and show up below.
  for (const { drafts } of [open, late]) await drafts.journal.flush()
  const reloaded = openScreen()
  // Waits for a trip to the database, by which time the reloaded screen has its own answer from
  // there. Without it the check could pass too early.
  await createDraftJournal().read('any')
  await nextTick()
  expect(reloaded.shown()).toEqual(['Another letter'])
})

test('forgets drafts that are broken, old or empty', () => {
  const draft = { text: 'Hi', attachments: [readyFile('a'), { id: 'b' }], updatedAt: 0 }
  // Each pair is a stored text and the time at which it is read. The fifth is empty only once its
  // incomplete attachment has been left out, and the last is one millisecond too old.
  const items: [string, number][] = [
    ['{', 0],
    ['null', 0],
    [JSON.stringify({ ...draft, text: 1 }), 0],
    [JSON.stringify({ ...draft, updatedAt: '0' }), 0],
    [JSON.stringify({ ...draft, text: '', attachments: [{ id: 'b' }] }), 0],
    [JSON.stringify(draft), DRAFT_LIFETIME_MS + 1],
  ]
  for (const [item, now] of items) {
    localStorage.setItem('quillstead.conversation-draft:new', item)
    expect(createDraftStore(localStorage, () => now).load('new'), item).toBeUndefined()
    // Loading also removes what it can't use.
    expect(localStorage).toHaveLength(0)
  }
  localStorage.setItem('quillstead.conversation-draft:new', JSON.stringify(draft))
  // Exactly at the limit a draft still counts. Its incomplete attachment is dropped without
  // costing the rest.
  const store = createDraftStore(localStorage, () => DRAFT_LIFETIME_MS)
  expect(store.load('new')).toEqual({ ...draft, attachments: [readyFile('a')] })
})

test('a file that is ready later comes into the draft where it was handed over', async () => {
  const file = slowFile('plan')
  const screen = openScreen({ scope: 'roof', pickAttachments: async () => [file.pending] })
  screen.draft.value = 'Look at this'
  const added = screen.pickAttachments()
  await expect.poll(screen.shown).toEqual(['Look at this', 'plan uploading'])
  // With no text and only an unfinished file there is nothing to store for the roof, so the
  // finished file has to start a new draft there.
  screen.draft.value = ''
  screen.go('kitchen')
  expect(screen.shown()).toEqual([''])
  // The finished file has another id than the pending one and must replace it, not stand beside
  // it.
  file.resolve(readyFile('stored-plan'))
  await added
  expect(screen.shown()).toEqual([''])
  screen.go('roof')
  expect(screen.shown()).toEqual(['', 'stored-plan ready'])
})

test('a file that fails says why where it was handed over, and can be tried again', async () => {
  const file = slowFile('plan')
  const prepare = vi.fn(file.pending.prepare)
  const screen = openScreen({ scope: 'roof', pickAttachments: async () => [{ ...file.pending, prepare }] })
  const added = screen.pickAttachments()
  await expect.poll(screen.shown).toEqual(['', 'plan uploading'])
  screen.leave()
  // Shares the drafts, because storage holds ready files only and an unfinished or failed one
  // lives with the page.
  const later = openScreen({ scope: 'kitchen', drafts: screen.drafts })
  file.reject(new Error('The disk is full'))
  await added
  // The error belongs to the roof, so the kitchen shows neither message nor file.
  expect([later.errorMessage.value, ...later.shown()]).toEqual(['', ''])
  later.go('roof')
  expect(later.attachments.value).toMatchObject([{ id: 'plan', status: 'failed', error: 'The disk is full' }])
  // Holds for one call, the retry. The first call got the promise that was rejected.
  prepare.mockResolvedValueOnce(readyFile('plan'))
  await later.retryAttachment('plan')
  expect(later.shown()).toEqual(['', 'plan ready'])
  later.removeAttachment('plan')
  expect(openScreen({ scope: 'roof' }).shown()).toEqual([''])
})

test('a new conversation takes its draft along, with what is written and loaded meanwhile', async () => {
  const file = slowFile('plan')
  const template = { template_id: crypto.randomUUID(), version: 1, sha256: 'a'.repeat(64) }
  const screen = openScreen({ pickAttachments: async () => [file.pending] })
  screen.setPresentationTemplate(template)
  screen.draft.value = 'First.'
  const sent = { text: 'First.', attachments: [] }
  screen.draft.value += ' And then'
  const added = screen.pickAttachments()
  await expect.poll(screen.shown).toContain('plan uploading')
  // Names where the draft will go before the place changes. Without this step the change would
  // look like a move to another conversation.
  screen.carryPresentationTemplate('roof', template)
  screen.place.value = 'roof'
  // Takes "First." off the front of "First. And then" and leaves the rest, with its leading space.
  screen.removeSent('roof', sent)
  file.resolve(readyFile('plan'))
  await added
  expect(screen.shown()).toEqual([' And then', 'plan ready'])
  expect(screen.presentationTemplate.value).toEqual(template)
  screen.go('new')
  expect([screen.presentationTemplate.value, ...screen.shown()]).toEqual([undefined, ''])
  screen.go('roof')
  expect(screen.shown()).toEqual([' And then', 'plan ready'])
})

test('whoever leaves a new conversation before it stands keeps what they write elsewhere out of it', () => {
  const screen = openScreen()
  screen.draft.value = 'First'
  screen.carryPresentationTemplate('roof')
  // The user goes elsewhere instead of to the announced conversation. "First" must wait at the
  // roof, and "Second" must not follow it.
  screen.go('kitchen')
  screen.draft.value = 'Second'
  screen.go('roof')
  expect(screen.shown()).toEqual(['First'])
  screen.go('kitchen')
  expect(screen.shown()).toEqual(['Second'])
})

test('what could not be sent comes back before what was written since', () => {
  const screen = openScreen({ scope: 'roof' })
  const sent = { text: 'First', attachments: [readyFile('a')] }
  screen.draft.value = 'Second'
  // Returned words go in front, with a blank line between.
  screen.giveBack('roof', sent)
  expect(screen.shown()).toEqual(['First\n\nSecond', 'a ready'])
  screen.go('kitchen')
  // The roof isn't on the screen now, so its stored draft changes and the kitchen stays empty. The
  // file has a known id and is not added twice.
  screen.giveBack('roof', { ...sent, text: 'Before' })
  expect(screen.shown()).toEqual([''])
  screen.go('roof')
  expect(screen.shown()).toEqual(['Before\n\nFirst\n\nSecond', 'a ready'])
  screen.go('kitchen')
  screen.removeSent('roof', { ...sent, text: 'Before' })
  screen.go('roof')
  // Only the exact words and the sent file are taken out, so the blank line after them remains.
  expect(screen.shown()).toEqual(['\n\nFirst\n\nSecond'])
})

test('with a full storage everything goes on, and the user hears of it once', async () => {
  const full = {
    getItem: () => null,
    removeItem() {},
    setItem() {
      throw new DOMException('Full', 'QuotaExceededError')
    },
  }
  const screen = openScreen({ scope: 'attic', drafts: createDrafts(createDraftStore(full)) })
  screen.draft.value = 'T'
  expect(screen.errorMessage.value).toContain('draftStorageFull')
  screen.errorMessage.value = ''
  screen.draft.value = 'The attic'
  // The second failure stays quiet, though it isn't stored either.
  expect(screen.errorMessage.value).toBe('')
  screen.go('cellar')
  screen.go('attic')
  // The store keeps what it couldn't write in memory, which lasts for a change of place.
  expect(screen.shown()).toEqual(['The attic'])
  await screen.drafts.journal.flush()
  // A new store has no such memory, so these words can come only from the journal.
  const later = openScreen({ scope: 'attic', drafts: createDrafts(createDraftStore(full)) })
  await expect.poll(later.shown).toEqual(['The attic'])
})

test('once the storage has room again, what was written last counts', () => {
  // Fails once and then writes for real, bound because the method needs its storage as this.
  const setItem = vi.fn(localStorage.setItem.bind(localStorage)).mockImplementationOnce(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  const store = createDraftStore({
    getItem: (key) => localStorage.getItem(key),
    removeItem: (key) => localStorage.removeItem(key),
    setItem,
  })
  expect(store.save('attic', { text: 'The', attachments: [] })).toBe(false)
  expect(store.save('attic', { text: 'The attic', attachments: [] })).toBe(true)
  // Memory is read before storage, so "The" would hide the newer text if the successful save
  // didn't drop it.
  expect(store.load('attic')?.text).toBe('The attic')
})

test('what the storage has missed comes back from the journal, unless the user writes already', async () => {
  const screen = openScreen({ scope: 'porch' })
  screen.draft.value = 'Paint the porch'
  const item = 'quillstead.conversation-draft:["mara","porch"]'
  // Holds the item as it was one change earlier. Putting it back later imitates a page whose last
  // write never reached the disk.
  const late = localStorage.getItem(item)!
  screen.draft.value = 'Paint the porch white'
  await screen.drafts.journal.flush()
  const reopen = () => {
    localStorage.setItem(item, late)
    return openScreen({ scope: 'porch' })
  }
  const later = reopen()
  expect(later.shown()).toEqual(['Paint the porch'])
  // The stored copy shows at once, and the newer one replaces it when the journal answers.
  await expect.poll(later.shown).toEqual(['Paint the porch white'])

  const busy = reopen()
  // Written before the journal answers, so its answer comes too late and must not replace it.
  busy.draft.value = 'No'
  await createDraftJournal().read('any')
  await nextTick()
  expect(busy.shown()).toEqual(['No'])

  // What was sent doesn't come back.
  busy.clearPersisted('porch')
  busy.draft.value = ''
  // The journal now holds an empty draft that is newer than the old copy. Had the key just been
  // deleted, "Paint the porch" would stay on the screen.
  await busy.drafts.journal.flush()
  const last = reopen()
  await expect.poll(last.shown).toEqual([''])
})
