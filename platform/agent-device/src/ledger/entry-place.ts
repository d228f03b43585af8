/** Who or what an entry belongs to. */
export interface EntryOrigin {
  conversationId: string
  participantId?: string
  runId?: string
  /** Shared by all that follows from one command. A run's entries take it from the run. */
  correlationId?: string
  /** The command that led here. */
  causationId?: string
}

/** Where an entry stands: its sequence in the conversation, and its time. */
export interface Place {
  seq: number
  at: number
}
