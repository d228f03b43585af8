/** The known value when the new one says the same: screens draw only what is another object. */
export function keepSame<Value>(known: Value | undefined, value: Value): Value {
  return known !== undefined && isSame(known, value) ? known : value
}

/** The known map when nothing in it has changed. */
export function keepSameMap<Key, Value>(
  known: ReadonlyMap<Key, Value> | undefined,
  next: ReadonlyMap<Key, Value>,
): ReadonlyMap<Key, Value> {
  if (known?.size !== next.size) return next
  for (const [key, value] of next) if (known.get(key) !== value) return next
  return known
}

/** Of plain values, as JSON has them. */
function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (Array.isArray(one) !== Array.isArray(other)) return false
  const [members, others] = [one as Record<string, unknown>, other as Record<string, unknown>]
  const names = Object.keys(members)
  return names.length === Object.keys(others).length && names.every((name) => isSame(members[name], others[name]))
}
