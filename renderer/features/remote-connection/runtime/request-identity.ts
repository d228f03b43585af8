/** A new UUID, for whatever it is that must be known again. */
export function newIdentity(subject: string): string {
  // Only pages on a secure origin have it.
  const source: Partial<Crypto> = crypto
  if (!source.randomUUID) throw new Error(`${subject} identity is unavailable`)
  return source.randomUUID()
}
