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
    () => edit.value !== undefined || (taken?.draft.changes().length ?? 0) > 0,
    () => retained(),
  )
  /** A text that isn't in the draft yet, whatever is on the screen. */
  const edit = shallowRef(taken?.edit)
  const changes = ref(0)
  const shown = shallowRef<ShownText>()
  const written = ref('')
  /** When the message on the screen was written. */
  const writtenAt = ref<number>()
  let openings = 0

  const retained = (): RetainedFiles | undefined => taken && { ...taken, edit: edit.value }

  const files = computed((): LeftItem[] => {
    void changes.value
    const paths = taken ? leftFilesOf(retained()!).map(({ path }) => path) : []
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

  /** What was written before, or meanwhile, goes into the draft first: only one text is ever unfinished. */
  async function open(item: LeftItem): Promise<void> {
    const opening = ++openings
    let next: ShownText | undefined
    do {
      await settle()
      next = item.conversationId === undefined ? await readFile(item) : { item, text: messageOf(item.conversationId) }
      if (opening !== openings) return
    } while (edit.value)
    changes.value++
    if (next) show(next)
  }

  async function readFile(item: LeftItem & { path: string }): Promise<ShownText | undefined> {
    const source = taken?.draft.file(item.path).source
    if (!source) return undefined
    const isShort = source.byteLength <= MAX_TEXT_FILE_BYTES
    const read = (file: ContentSource) => readTextFile(file.byteLength, (sink) => copy(file, sink))
    const text = isShort ? await read(source).catch(() => null) : null
    if (text !== null) return { item, text }
    return { item, message: translate(isShort ? 'sharedProject.binaryContent' : 'sharedProject.previewLimit') }
  }

  function show(next: ShownText): void {
    writtenAt.value = undefined
    // Whoever comes back to the project finds it open there.
    if (next.item.path !== undefined) viewState.filePath = next.item.path
    shown.value = next
    written.value = next.text ?? ''
  }

  async function settle(): Promise<void> {
    const settled = edit.value
    if (!settled || !taken) return
    await taken.draft.put([writtenFile(settled.path, settled.text)])
    if (shown.value?.item.path === settled.path) shown.value = { ...shown.value, text: settled.text }
    // Somebody may have written on meanwhile.
    edit.value = edit.value === settled ? undefined : edit.value && { ...edit.value, before: settled.text }
    noteChange()
  }

  function writeFile(path: string, text: string): void {
    const before = shown.value?.text ?? ''
    edit.value = text === before ? undefined : { path, before, text }
    viewState.onFilesChanged?.()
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
    const message = messages.value.find((item) => item.conversationId === conversationId)
    if (message && caret?.place === messagePlace(conversationId))
      return show({ item: message, text: messageOf(conversationId) })
    if (edit.value) {
      const { path, before, text } = edit.value
      show({ item: { path, title: path, at: viewState.changedAt.get(path) }, text: before })
      written.value = text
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
    const isFile = item?.path !== undefined && text !== undefined
    const file = isFile && { path: item.path, isDraft: true, isFile, text }
    viewState.shownFile = file ? { shown: file, edited: written.value } : undefined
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
        const { conversationId, path } = shown.value?.item ?? {}
        if (conversationId !== undefined) writeMessage(conversationId, text)
        else if (path !== undefined) writeFile(path, text)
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
      edit.value = undefined
      for (const { conversationId } of messages.value) writeMessage(conversationId!, '')
      openings++
      shown.value = undefined
      written.value = ''
      noteChange()
    },
  }
}

const MAX_TITLE = 60
