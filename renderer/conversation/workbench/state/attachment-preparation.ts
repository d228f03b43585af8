import type {
  ComposerAttachment,
  PendingComposerAttachment,
} from '../../../agent-runtime/open-conversation/composer-attachments.ts'
import { translate } from '../../../shell/text/translate.ts'

/** Keeps the files that the user hands over, whatever screen they look at meanwhile. */
export interface AttachmentPreparation {
  /** Ends once each of them is ready or has failed. */
  start(draftKey: string, pending: readonly PendingComposerAttachment[]): Promise<void>
  retry(id: string): Promise<void>
  drop(id: string): void
  dropAll(draftKey: string): void
  /** What belongs to the one draft belongs to the other from now on. */
  move(fromKey: string, toKey: string): void
  has(id: string): boolean
  /** As the composer shows them. */
  of(draftKey: string): ComposerAttachment[]
  /** Tells whoever shows drafts how it goes. Answers how to stop. */
  follow(follower: PreparationFollower): () => void
}

export interface PreparationFollower {
  changed(draftKey: string, attachment: ComposerAttachment): void
  /** Whether the draft is on the screen, and so has been given the file. */
  prepared(draftKey: string, pendingId: string, attachment: ComposerAttachment): boolean
}

interface Task {
  draftKey: string
  readonly pending: PendingComposerAttachment
  shown: ComposerAttachment
  isRunning: boolean
}

/** `keep` puts a file into a draft that no screen shows. */
export function createAttachmentPreparation(
  keep: (draftKey: string, attachment: ComposerAttachment) => void,
): AttachmentPreparation {
  const tasks = new Map<string, Task>()
  const followers = new Set<PreparationFollower>()

  async function run(task: Task): Promise<void> {
    const { pending } = task
    const { id } = pending.attachment
    if (task.isRunning) return
    task.isRunning = true
    show(task, { status: 'uploading', error: undefined })
    try {
      const attachment = await pending.prepare()
      if (tasks.get(id) !== task) return
      tasks.delete(id)
      const isShown = [...followers].some((follower) => follower.prepared(task.draftKey, id, attachment))
      if (!isShown) keep(task.draftKey, attachment)
      revokePreview(task.shown)
    } catch (error) {
      if (tasks.get(id) !== task) return
      const reason = error instanceof Error && error.message
      show(task, { status: 'failed', error: reason || translate('desktop.vnext.conversation.attachmentFailed') })
    } finally {
      task.isRunning = false
    }
  }

  function show(task: Task, change: Pick<ComposerAttachment, 'status' | 'error'>): void {
    task.shown = { ...task.shown, ...change }
    for (const follower of followers) follower.changed(task.draftKey, task.shown)
  }

  function drop(id: string): void {
    const task = tasks.get(id)
    if (!task) return
    tasks.delete(id)
    void task.pending.cancel()
  }

  const tasksOf = (draftKey: string) => [...tasks.values()].filter((task) => task.draftKey === draftKey)

  return {
    async start(draftKey, pending) {
      const started = pending.map((each) => ({ draftKey, pending: each, shown: each.attachment, isRunning: false }))
      for (const task of started) tasks.set(task.shown.id, task)
      await Promise.all(started.map(run))
    },
    async retry(id) {
      const task = tasks.get(id)
      if (task) await run(task)
    },
    drop,
    dropAll(draftKey) {
      for (const { shown } of tasksOf(draftKey)) drop(shown.id)
    },
    move(fromKey, toKey) {
      for (const task of tasksOf(fromKey)) task.draftKey = toKey
    },
    has: (id) => tasks.has(id),
    of: (draftKey) => tasksOf(draftKey).map(({ shown }) => shown),
    follow(follower) {
      followers.add(follower)
      return () => void followers.delete(follower)
    },
  }
}

/** Files that were dropped or pasted. Each is kept by itself, so that one that fails holds up no other. */
export function pendingFiles(
  files: readonly File[],
  importFiles: (files: readonly File[]) => Promise<readonly ComposerAttachment[]>,
): PendingComposerAttachment[] {
  return files.map((file, index) => {
    const mediaType = file.type || 'application/octet-stream'
    const isImage = mediaType.toLowerCase().startsWith('image/')
    return {
      attachment: {
        id: `local-import:${Date.now()}:${importCount++}:${index}`,
        name: file.name,
        mediaType,
        size: file.size,
        status: 'uploading',
        ...(isImage && { previewUrl: URL.createObjectURL(file) }),
      },
      async prepare() {
        const [attachment] = await importFiles([file])
        if (!attachment) throw new Error(translate('desktop.vnext.conversation.attachmentFailed'))
        return attachment
      },
      async cancel() {},
    }
  })
}

/** Only URLs that the page has made itself hold memory. */
export function revokePreview({ previewUrl }: Pick<ComposerAttachment, 'previewUrl'>): void {
  if (previewUrl?.startsWith('blob:')) URL.revokeObjectURL(previewUrl)
}

let importCount = 0
