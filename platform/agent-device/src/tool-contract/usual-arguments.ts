import { parseLoosely } from './loose-json.ts'

/** As far as it matters here. */
interface Schema {
  type?: unknown
  properties?: Readonly<Record<string, Schema>>
  required?: readonly string[]
  items?: Schema
  anyOf?: readonly Schema[]
  enum?: readonly unknown[]
}

/**
 * Small models write null for what they leave out, and a list or an object as a text. Where the schema wants something
 * else, they get what they mean.
 */
export function usualArguments(schema: object, args: unknown): unknown {
  const { type, properties = {}, required = [], items } = schema as Schema
  const value =
    typeof args === 'string' && (type === 'object' || type === 'array') ? (parseLoosely(args) ?? args) : args
  if (Array.isArray(value)) return items ? value.map((item) => usualArguments(items, item)) : value
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name, member]) => member !== null || required.includes(name) || !isNeverNull(properties[name]))
      .map(([name, member]) => [name, properties[name] ? usualArguments(properties[name], member) : member]),
  )
}

function isNeverNull(schema: Schema | undefined): boolean {
  if (!schema) return false
  if (schema.anyOf) return schema.anyOf.every(isNeverNull)
  if (schema.enum) return !schema.enum.includes(null)
  return typeof schema.type === 'string' && schema.type !== 'null'
}
