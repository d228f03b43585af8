/** Puts the values in the places that the address names in braces, in their order. */
export function addressOf(address: string, ...values: readonly string[]): string {
  const left = values.values()
  return address.replace(/\{\w+\}/g, () => encodeURIComponent(left.next().value ?? ''))
}

type QueryValue = string | number | boolean | readonly string[] | undefined

/** Begins with a question mark, unless nothing is asked. Lists repeat their name. */
export function queryOf(fields: Readonly<Record<string, QueryValue>>): string {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(fields)) {
    for (const item of [value].flat()) if (item !== undefined) query.append(name, String(item))
  }
  return query.size ? `?${query}` : ''
}
