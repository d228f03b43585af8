import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { appDrafts, type Drafts } from '../../../conversation/workbench/state/drafts.ts'
import { draftKeyOf } from '../../../conversation/workbench/state/draft-store.ts'
import { translate } from '../../../shell/text/translate.ts'
import { messagePlace } from '../connection/kept-caret.ts'
import type { RetainedFiles, SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import type { ContentSource } from '../hosted/ports.ts'
import { sourceOfBytes } from '../hosted/files/workspace-upload.ts'
import { messageScope, unsentMessages } from '../workspace/unsent-messages.ts'
import { writtenFile } from './draft-transfers.ts'
import { copy, leftFilesOf, type LeftFile } from './left-draft.ts'
import { MAX_TEXT_FILE_BYTES, readTextFile } from './read-text-file.ts'

export interface LeftDraftOptions {
  viewState: SharedProjectViewState
  /** Whose it is. */
  memberId: string
  projectId: string
  drafts?: Drafts
}

/** A file that a member has written, or a message that they have begun. */
export type LeftItem = { readonly title: string; readonly at: number | undefined } & (
  | { readonly path: string; readonly conversationId?: undefined }
  | { readonly conversationId: string; readonly path?: undefined }
)

interface ShownText {
  readonly item: LeftItem
  /** What the draft has. Missing where it is no text; then the message says why. */
  readonly text?: string
  readonly message?: string
}

/** What a member has written in a project that is out of reach. It can be read and written on, and goes back there. */
export function useLeftDraft({ viewState, memberId, projectId, drafts = appDrafts() }: LeftDraftOptions) {
  const taken: RetainedFiles | undefined = viewState.takeFiles(
    () => isWriting() || (taken?.draft.changes().length ?? 0) > 0,
    () => retained(),
  )
  const changes = ref(0)
  const shown = shallowRef<ShownText>()
  const written = ref('')
  /** When the message on the screen was written. */
  const writtenAt = ref<number>()
  let openings = 0

  const isWriting = () => shown.value?.item.path !== undefined && (shown.value.text ?? '') !== written.value
  const unfinished = () =>
    isWriting() ? { path: shown.value!.item.path!, before: shown.value!.text ?? '', text: written.value } : undefined
  const retained = (): RetainedFiles | undefined => taken && { ...taken, edit: unfinished() }

  const files = computed((): LeftItem[] => {
    void changes.value
    const paths = taken ? leftFilesOf({ draft: taken.draft, edit: unfinished() }).map(({ path }) => path) : []
    return paths.map((path) => ({ path, title: path, at: viewState.changedAt.get(path) }))
  })
  const messages = computed((): LeftItem[] => {
    void changes.value
    return unsentMessages(memberId, projectId, drafts).map(({ conversationId, text, writtenAt }) => ({
      conversationId,
      title: text.trim().split('\n')[0]!,
      at: writtenAt,
    }))
  })

  /** What was written in the last one goes into the draft first. */
  async function open(item: LeftItem): Promise<void> {
    const opening = ++openings
    await settle()
    if (opening !== openings) return
    changes.value++
    if (item.conversationId !== undefined) return show({ item, text: messageOf(item.conversationId) })
    const source = taken?.draft.file(item.path).source
    if (!source) return
    const isShort = source.byteLength <= MAX_TEXT_FILE_BYTES
    const read = (file: ContentSource) => readTextFile(file.byteLength, (sink) => copy(file, sink))
    const text = isShort ? await read(source).catch(() => null) : null
    if (opening !== openings) return
    const message = translate(isShort ? 'sharedProject.binaryContent' : 'sharedProject.previewLimit')
    show(text === null ? { item, message } : { item, text })
  }

  function show(next: ShownText): void {
    writtenAt.value = undefined
    // Whoever comes back to the project finds it open there.
    if (next.item.path !== undefined) viewState.filePath = next.item.path
    shown.value = next
    written.value = next.text ?? ''
  }

  async function settle(): Promise<void> {
    const edit = unfinished()
    if (!edit || !taken) return
    await taken.draft.put([writtenFile(edit.path, edit.text)])
    if (shown.value?.item.path === edit.path) shown.value = { ...shown.value, text: edit.text }
    noteChange()
  }

  function noteChange(): void {
    changes.value++
    viewState.onFilesChanged?.()
  }

  const messageOf = (conversationId: string) =>
    drafts.store.load(draftKeyOf(memberId, messageScope(projectId, conversationId)))?.text ?? ''

  function writeMessage(conversationId: string, text: string): void {
    const key = draftKeyOf(memberId, messageScope(projectId, conversationId))
    const message = { text, attachments: [] }
    drafts.store.save(key, message)
    drafts.journal.record(key, message)
    writtenAt.value = Date.now()
  }

  /** All of it, as files. */
  function leftFiles(items: readonly LeftItem[]): LeftFile[] {
    const own = taken ? leftFilesOf(retained()!) : []
    return items.flatMap(({ path, conversationId, title }) => {
      if (path !== undefined) return own.filter((file) => file.path === path)
      const source = sourceOfBytes(new TextEncoder().encode(messageOf(conversationId)))
      return [{ path: `${title.slice(0, MAX_TITLE).replaceAll('/', '_')}.txt`, source }]
    })
  }

  /** Whoever comes from a screen on which they were writing goes on in the same text. */
  function begin(): void {
    const { caret, conversationId, filePath } = viewState
    const { edit } = taken ?? {}
    const message = messages.value.find((item) => item.conversationId === conversationId)
    if (message && caret?.place === messagePlace(conversationId))
      return show({ item: message, text: messageOf(conversationId) })
    if (edit) {
      const item = { path: edit.path, title: edit.path, at: viewState.changedAt.get(edit.path) }
      show({ item, text: edit.before })
      written.value = edit.text
      return
    }
    const first = files.value.find(({ path }) => path === filePath) ?? files.value[0] ?? messages.value[0]
    if (first) void open(first)
  }

  begin()
  onScopeDispose(() => {
    const { item, text } = shown.value ?? {}
    // Whoever is writing goes on there in the project.
    if (viewState.caret) viewState.selectTab(item?.path === undefined ? 'conversation' : 'files', true)
    if (viewState.caret && item?.conversationId) viewState.selectConversation(item.conversationId)
    if (item?.path !== undefined && text !== undefined) {
      const file = { path: item.path, isDraft: true, isFile: true, text }
      viewState.shownFile = { shown: file, edited: written.value }
    }
    viewState.retainFiles(retained())
  })

  return {
    files,
    messages,
    shown,
    written: computed({
      get: () => written.value,
      set(text) {
        written.value = text
        const { conversationId } = shown.value?.item ?? {}
        if (conversationId !== undefined) writeMessage(conversationId, text)
        else viewState.onFilesChanged?.()
      },
    }),
    /** When the text on the screen was stored last. */
    keptAt: computed(() => {
      const { item } = shown.value ?? {}
      return (item?.path === undefined ? writtenAt.value : viewState.keptAt.value) ?? item?.at
    }),
    open,
    leftFiles,
    /** For good. */
    discard(): void {
      taken?.draft.reset()
      for (const { conversationId } of messages.value) writeMessage(conversationId!, '')
      openings++
      shown.value = undefined
      written.value = ''
      noteChange()
    },
  }
}

const MAX_TITLE = 60
