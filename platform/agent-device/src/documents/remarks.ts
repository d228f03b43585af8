const MAX_TOLD = 20

/** The first of them, and how many there are more. */
export function listOf(items: readonly string[], separator = ', '): string {
  const more = items.length - MAX_TOLD
  return [...items.slice(0, MAX_TOLD), ...(more > 0 ? [`and ${more} more`] : [])].join(separator)
}
