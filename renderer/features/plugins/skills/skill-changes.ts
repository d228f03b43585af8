/** By this, lists of skills learn that there are others now. */
export interface SkillChanges {
  tell(): void
  /** Answers how to stop listening. */
  follow(listener: () => void): () => void
}

export function createSkillChanges(): SkillChanges {
  const listeners = new Set<() => void>()
  return {
    tell() {
      for (const listener of listeners) listener()
    },
    follow(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
