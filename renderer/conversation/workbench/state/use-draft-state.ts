import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import type {
  ComposerAttachment,
  PendingComposerAttachment,
} from '../../../agent-runtime/open-conversation/composer-attachments.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/open-conversation/workbench-runtime.ts'
import { messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { normalizePresentationTemplateRef } from '../../../shell/support/presentation-template-ref.ts'
import { translate } from '../../../shell/text/translate.ts'
import { pendingFiles, revokePreview } from './attachment-preparation.ts'
import { type Drafts, mergeAttachments } from './drafts.ts'
import { type Draft, draftKeyOf, followClearedDrafts, isEmptyDraft, type StoredDraft } from './draft-store.ts'

export interface DraftStateInputs {
  /** The conversation on the screen, or "new". */
  scope: () => string
  ownerId: () => string | undefined
  runtime: Pick<ConversationWorkbenchRuntime, 'pickAttachments' | 'importAttachments'>
  /** What the user reads of the last failure. */
  errorMessage: Ref<string>
  drafts: Drafts
}

const NOTHING: Draft = { text: '', attachments: [] }

/** What other windows are told, which may show the same draft. */
interface SentDraft {
  key: string
  text: string
  fileIds: string[]
  /** Since when it was on the screen. What was written elsewhere before may have gone into it. */
  shownAt: number
}

/** From there on storing a draft takes longer than a key press may. */
const LONG_TEXT = 50_000
const STORE_LONG_TEXT_AFTER_MS = 250

/** What the user writes on a screen, and whatever else belongs to the message. All of it survives until it is sent. */
export function useConversationWorkbenchDraftState(inputs: DraftStateInputs) {
  const { errorMessage, runtime } = inputs
  const { store, journal, preparation } = inputs.drafts
  const text = ref('')
  const files = shallowRef<readonly ComposerAttachment[]>([])
  const presentationTemplate = shallowRef<PresentationTemplateRef>()
  /** Whose draft the screen shows. */
  let currentKey: string | undefined
  let shownAt = 0
  /** When the user last changed it here. */
  let writtenAt = 0
  /** The new conversation that the draft goes to, and from where. */
  let carried: { fromKey?: string; toKey: string; template?: PresentationTemplateRef } | undefined
  let storeTimer: ReturnType<typeof setTimeout> | undefined
  let hasToldOfFullStorage = false
  let isLeft = false

  const draft = computed({
    get: () => text.value,
    set(value) {
      text.value = value
      writtenAt = Date.now()
      persist()
    },
  })
  const attachments = computed({
    get: () => files.value,
    set(value) {
      files.value = value
      writtenAt = Date.now()
      persist()
    },
  })

  // Before anything else hears of it: what was written last belongs to the place that is left.
  watch([inputs.ownerId, inputs.scope], followPlace, { flush: 'sync' })
  const stopFollowing = preparation.follow({ changed: showProgress, prepared: takePrepared })
  // Windows on the same place begin with the same draft, and people write something else in each.
  const stopKeeping = followClearedDrafts((key) => {
    if (isWrittenHere(key)) persist()
  })
  const sentDrafts = new BroadcastChannel('quillstead.sent-drafts')
  sentDrafts.onmessage = ({ data }: MessageEvent<SentDraft>) => {
    const isSaid = data.text.includes(text.value) && files.value.every(({ id }) => data.fileIds.includes(id))
    // Else these may be the first letters of something new.
    const isCopy = data.text === text.value || writtenAt < data.shownAt
    if (!isWrittenHere(data.key) || !isSaid || !isCopy) return
    show(NOTHING)
    persist()
  }
  onScopeDispose(() => {
    storeWaiting()
    stopKeeping()
    sentDrafts.close()
    stopFollowing()
    isLeft = true
  })

  function restore(scope = inputs.scope()): void {
    storeWaiting()
    for (const file of files.value) if (!preparation.has(file.id)) revokePreview(file)
    const key = keyOf(scope)
    const stored = store.load(key)
    currentKey = key
    shownAt = Date.now()
    writtenAt = 0
    presentationTemplate.value = carried?.toKey === key ? carried.template : undefined
    if (carried?.toKey === key) carried = undefined
    show(stored ?? NOTHING)
    void takeNewer(key, stored)
  }

  /** The storage may have missed the last minutes before the page engine ended. */
  async function takeNewer(key: string, stored: StoredDraft | undefined): Promise<void> {
    const shown = { text: text.value, files: files.value }
    const journaled = await journal.read(key)
    const isUntouched = key === currentKey && text.value === shown.text && files.value === shown.files
    if (!isUntouched || !journaled) return
    const { updatedAt = 0 } = stored ?? {}
    // One window may have emptied it in the very moment in which another put its own words there.
    if (journaled.updatedAt < updatedAt || (journaled.updatedAt === updatedAt && isEmptyDraft(journaled))) return
    show(journaled)
    save(key)
  }

  function show(shown: Draft): void {
    text.value = shown.text
    files.value = mergeAttachments(shown.attachments, preparation.of(currentKey!))
  }

  function followPlace([owner]: (string | undefined)[], [formerOwner]: (string | undefined)[]): void {
    storeWaiting()
    if (owner !== formerOwner) return restore()
    if (!carried || carried.fromKey !== currentKey) return
    if (carried.toKey === keyOf(inputs.scope())) moveTo(carried.toKey)
    // They have gone elsewhere, and what they write there stays there.
    else delete carried.fromKey
  }

  function moveTo(key: string): void {
    const former = currentKey!
    preparation.move(former, key)
    currentKey = key
    carried = undefined
    persist()
    // Once all of it was sent, whatever lies there has come from another window since.
    if (!isEmptyDraft(content())) forget(former)
  }

  function persist(): void {
    if (currentKey === undefined || currentKey !== keyOf(inputs.scope())) return
    journal.record(currentKey, content())
    clearTimeout(storeTimer)
    storeTimer = undefined
    if (text.value.length < LONG_TEXT) save(currentKey)
    else storeTimer = setTimeout(storeWaiting, STORE_LONG_TEXT_AFTER_MS)
  }

  function storeWaiting(): void {
    if (storeTimer === undefined) return
    clearTimeout(storeTimer)
    storeTimer = undefined
    save(currentKey!)
  }

  function save(key: string, saved = content()): void {
    if (store.save(key, saved) || hasToldOfFullStorage) return
    hasToldOfFullStorage = true
    errorMessage.value = translate('desktop.vnext.conversation.draftStorageFull')
  }

  function forget(key: string): void {
    store.clear(key)
    journal.record(key, NOTHING)
  }

  /** Carries the draft over into the conversation that has just been made of it. */
  function carryPresentationTemplate(conversationId: string, template?: PresentationTemplateRef): void {
    const toKey = keyOf(conversationId)
    const isElsewhere = currentKey !== undefined && toKey !== currentKey
    const normalized = normalizePresentationTemplateRef(template)
    carried = isElsewhere ? { fromKey: currentKey!, toKey, ...(normalized && { template: normalized }) } : undefined
    journal.record(toKey, content())
    save(toKey)
  }

  function setPresentationTemplate(template?: PresentationTemplateRef): void {
    carried = undefined
    presentationTemplate.value = normalizePresentationTemplateRef(template)
  }

  /** What was sent goes. What has been written since stays. */
  function removeSent(scope: string, sent: Draft): void {
    const fileIds = sent.attachments.map(({ id }) => id)
    const sentIds = new Set(fileIds)
    const news: SentDraft = { key: keyOf(scope), text: sent.text, fileIds, shownAt }
    if (!isLeft) sentDrafts.postMessage(news)
    change(scope, (present) => ({
      text: present.text.startsWith(sent.text) ? present.text.slice(sent.text.length) : present.text,
      attachments: present.attachments.filter(({ id }) => !sentIds.has(id)),
    }))
  }

  /** What couldn't be sent comes back, before anything that has been written since. */
  function giveBack(scope: string, returned: Draft): void {
    change(scope, (present) => ({
      text: [returned.text, present.text].filter(Boolean).join('\n\n'),
      attachments: mergeAttachments(returned.attachments, present.attachments),
    }))
  }

  /** Whether the screen shows that draft or not. */
  function change(scope: string, changed: (present: Draft) => Draft): void {
    const key = keyOf(scope)
    // After this screen, others may have changed its draft.
    const isShown = key === currentKey && !isLeft
    const next = changed(isShown ? content() : (store.load(key) ?? NOTHING))
    const staysAsItIs = isShown && isEmptyDraft(next) && isLeftByOther(key)
    if (isShown) {
      text.value = next.text
      files.value = next.attachments
    }
    if (staysAsItIs) return
    journal.record(key, next)
    save(key, next)
  }

  /** Whether another window has written there after this one. */
  function isLeftByOther(key: string): boolean {
    storeWaiting()
    const left = store.load(key)
    const isHere = ({ id }: ComposerAttachment) => files.value.some((file) => file.id === id)
    return left !== undefined && !(left.text === text.value && left.attachments.every(isHere))
  }

  async function pickAttachments(): Promise<void> {
    const key = currentKey!
    errorMessage.value = ''
    try {
      await add(key, await runtime.pickAttachments())
    } catch (error) {
      errorMessage.value = messageOf(error) || translate('desktop.vnext.conversation.attachmentFailed')
    }
  }

  function importAttachments(dropped: readonly File[]): Promise<void> {
    return add(currentKey!, pendingFiles(dropped, runtime.importAttachments))
  }

  async function add(key: string, pending: readonly PendingComposerAttachment[]): Promise<void> {
    if (pending.length === 0) return
    errorMessage.value = ''
    await preparation.start(key, pending)
  }

  function showProgress(key: string, attachment: ComposerAttachment): void {
    if (key !== currentKey) return
    attachments.value = mergeAttachments(files.value, [attachment])
    if (attachment.status === 'failed') errorMessage.value = attachment.error ?? ''
  }

  function takePrepared(key: string, pendingId: string, attachment: ComposerAttachment): boolean {
    if (key !== currentKey) return false
    const isThere = files.value.some(({ id }) => id === attachment.id && id !== pendingId)
    attachments.value = files.value.flatMap((file) => (file.id !== pendingId ? file : isThere ? [] : attachment))
    return true
  }

  async function retryAttachment(id: string): Promise<void> {
    errorMessage.value = ''
    await preparation.retry(id)
  }

  function removeAttachment(id: string): void {
    preparation.drop(id)
    for (const file of files.value) if (file.id === id) revokePreview(file)
    attachments.value = files.value.filter((file) => file.id !== id)
  }

  function clearAttachments(): void {
    preparation.dropAll(currentKey!)
    files.value.forEach(revokePreview)
    attachments.value = []
  }

  const isWrittenHere = (key: string) => key === currentKey && (text.value !== '' || files.value.length > 0)
  const keyOf = (scope: string) => draftKeyOf(inputs.ownerId(), scope)
  const content = (): Draft => ({ text: text.value, attachments: files.value })

  return {
    draft,
    attachments,
    presentationTemplate,
    setPresentationTemplate,
    carryPresentationTemplate,
    restore,
    persist,
    clearPersisted: (scope: string) => forget(keyOf(scope)),
    removeSent,
    giveBack,
    pickAttachments,
    importAttachments,
    retryAttachment,
    removeAttachment,
    clearAttachments,
  }
}
