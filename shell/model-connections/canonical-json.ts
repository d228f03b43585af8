import { isJsonObject } from '@quillstead/types/json-object'

/** One text for equal values, whatever the order of their members. Members without a value don't count. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item: unknown) => canonicalJson(item ?? null)).join(',')}]`
  if (!isJsonObject(value)) return JSON.stringify(value)
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([first], [second]) => compareKeys(first, second))
    .map(([key, member]) => `${JSON.stringify(key)}:${canonicalJson(member)}`)
  return `{${members.join(',')}}`
}

/** Texts are compared with stored ones, so the system's language must not change the order. */
const collator = new Intl.Collator('en')

/** Some different keys are equal to the collator. */
function compareKeys(first: string, second: string): number {
  return collator.compare(first, second) || (first < second ? -1 : 1)
}
