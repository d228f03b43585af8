import type { ConversationEntry } from '../../renderer/conversation/domain/entry.ts'

/** What the page of these tests offers them. */
export interface TimelinePageControls {
  props: {
    conversationId: string
    entries: readonly ConversationEntry[]
    hasOlder: boolean
    loading?: boolean
    loadingOlder?: boolean
  }
  /** How often the timeline has asked for older messages. */
  olderRequests: number
  messages(from: number, to: number): ConversationEntry[]
  steps(from: number, to: number): ConversationEntry[]
  changes: Record<string, (frame: number) => void>
  drawnFrames(count: number, act: (frame: number) => void): Promise<DrawnFrame[]>
  frameWork(count: number, act: (frame: number) => void): Promise<number>
}

/** Places in pixels. */
export interface DrawnFrame {
  /** How far the line has moved that began first in view. */
  movement: number
  /** From the end of the conversation. */
  distance: number
  /** How far rows lie over each other, or apart. */
  overlap: number
}

declare global {
  interface Window {
    timeline: TimelinePageControls
  }
}
