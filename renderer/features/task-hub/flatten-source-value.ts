/** What a source says of schedule or eligibility, in one line. Nothing when there is nothing to read in it. */
export function flattenSourceValue(value: unknown): string | undefined {
  if (typeof value === 'string' || typeof value === 'number') return String(value).trim() || undefined
  if (Array.isArray(value)) return value.map(flattenSourceValue).filter(Boolean).join(' · ') || undefined
  if (typeof value !== 'object' || value === null) return undefined
  const { Name, name, Code, code } = value as Partial<Record<string, unknown>>
  return flattenSourceValue(Name ?? name ?? Code ?? code)
}
