/** Locks as the page has them, as far as nobody waits for one. */
export function createLocks(): LockManager {
  const held = new Set<string>()
  const request = async (name: string, _options: LockOptions, use: (lock: Lock | null) => unknown) => {
    if (held.has(name)) return use(null)
    held.add(name)
    try {
      return await use({ name, mode: 'exclusive' })
    } finally {
      held.delete(name)
    }
  }
  return { request } as unknown as LockManager
}
