/** How far somebody has looked through the device's conversations, whose newest change comes first. */
export interface SeenConversations {
  /** Whatever has changed up to then is done with, in milliseconds since 1970. */
  upTo: number
  /** But for these. */
  unfinished: readonly string[]
}

export interface SeenConversationsStore {
  read(): Promise<SeenConversations>
  write(seen: SeenConversations): Promise<void>
}

export interface LastingMemory {
  read(key: string): Promise<unknown>
  write(key: string, value: unknown): Promise<unknown>
}

export function keepSeenConversations(memory: LastingMemory, key: string): SeenConversationsStore {
  let written = ''
  return {
    async read() {
      const { upTo, unfinished } = ((await memory.read(key)) ?? {}) as Partial<Record<string, unknown>>
      const isWhole = typeof upTo === 'number' && Array.isArray(unfinished)
      return isWhole ? { upTo, unfinished: unfinished.map(String) } : NOTHING_SEEN
    },
    async write(seen) {
      const now = JSON.stringify(seen)
      if (now === written) return
      await memory.write(key, seen)
      written = now
    },
  }
}

export const NOTHING_SEEN: SeenConversations = { upTo: 0, unfinished: [] }

export function changeTimeOf({ updated_at }: { updated_at?: string }): number {
  return Date.parse(updated_at ?? '') || 0
}
