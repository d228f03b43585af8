import type { MarkdownImageEntry } from '../../../shell/markdown/surface-types.ts'
import type { ToolSurfaceTarget } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ConversationEntry, ConversationEntryArtifact } from '../../domain/entry.ts'
import type { TimelineAttachment } from '../../domain/snapshot.ts'

/** What the user can ask for in the parts of an entry. The entry passes all of it on as it is. */
export interface TimelineBlockEvents {
  openArtifact: [artifact: ConversationEntryArtifact]
  openImage: [request: TimelineImageRequest]
  openAttachment: [attachment: TimelineAttachment]
  openActivity: [activityId: string]
  openConversation: [conversationId: string]
  openSubagent: [selection: { activityId: string; selectedId: string }]
  openDiff: [step: ConversationEntry]
  openExternalUrl: [url: string]
  openSurface: [target: ToolSurfaceTarget]
  /** Of the task hub, by its id. */
  openTaskSource: [taskId: string]
  resolveApproval: [approval: ConversationEntry, decision: string]
  /** A text has come to its size. */
  layoutCommit: []
}

/** Answers, for `v-on`, to some of what the user can ask for. */
export type TimelineBlockListeners = {
  [Name in keyof TimelineBlockEvents]?: (...payload: TimelineBlockEvents[Name]) => void
}

export type TimelineImageRequest = (
  | { kind: 'artifact'; artifactId: string; artifactIds?: readonly string[] }
  | ({ kind: 'source' } & MarkdownImageEntry)
  | {
      kind: 'attachment'
      conversationId: string
      contentRef: ContentRef
      source?: string
      alt: string
      title: string
    }
) & { messageId?: string }

const NAMES = Object.keys({
  openArtifact: 1,
  openImage: 1,
  openAttachment: 1,
  openActivity: 1,
  openConversation: 1,
  openSubagent: 1,
  openDiff: 1,
  openExternalUrl: 1,
  openSurface: 1,
  openTaskSource: 1,
  resolveApproval: 1,
  layoutCommit: 1,
} satisfies Record<keyof TimelineBlockEvents, 1>)

/** Listeners for `v-on` that give everything to the parent. */
export function passOn(
  emit: (name: never, ...payload: never[]) => void,
): Record<string, (...payload: never[]) => void> {
  return Object.fromEntries(NAMES.map((name) => [name, (...payload: never[]) => emit(name as never, ...payload)]))
}
