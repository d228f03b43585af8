export interface QuillsteadEventClaimRegistry {
  /** True for the first of several callers that name the same cue within the interval. */
  claim(key: string): boolean
  size(): number
}

/** Lets several pages agree that only one of them acts on a cue, such as a sound. */
export function createQuillsteadEventClaimRegistry({
  intervalMs = 1000,
  now = Date.now,
}: { intervalMs?: number; now?: () => number } = {}): QuillsteadEventClaimRegistry {
  const claims = new Map<string, number>()

  function dropExpired(at: number): void {
    for (const [key, claimedAt] of claims) {
      // A claim from the future stems from a clock that was set back; it would never expire.
      if (at - claimedAt >= intervalMs || claimedAt > at) claims.delete(key)
    }
  }

  return {
    claim(key) {
      const name = key.trim()
      if (!name) return false
      const at = now()
      dropExpired(at)
      if (claims.has(name)) return false
      claims.set(name, at)
      return true
    },
    size() {
      dropExpired(now())
      return claims.size
    },
  }
}
