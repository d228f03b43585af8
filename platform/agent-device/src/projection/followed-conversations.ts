/** Which conversations somebody looks at right now: a page that shows one follows its records. */
export interface FollowedConversations {
  has(conversationId: string): boolean
  /** Answers how to stop. */
  follow(conversationId: string): () => void
}

export function createFollowedConversations(): FollowedConversations {
  const followers = new Map<object, string>()
  return {
    has: (conversationId) => [...followers.values()].includes(conversationId),
    follow(conversationId) {
      const follower = {}
      followers.set(follower, conversationId)
      return () => void followers.delete(follower)
    },
  }
}
