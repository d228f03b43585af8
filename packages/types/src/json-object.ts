/** A value with members, as JSON writes it between braces. */
export type JsonObject = Readonly<Record<string, unknown>>

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The object's own member, for keys that come from outside: "constructor" finds nothing inherited. */
export function ownMember<Value>(object: Readonly<Record<string, Value>> | undefined, key: string): Value | undefined {
  return object && Object.hasOwn(object, key) ? object[key] : undefined
}

/** What is said to be of a type, but comes from outside: its members are known by name, and tested one by one. */
export type Untested<Type> = { readonly [Member in keyof Type]?: unknown }

/** Whatever comes from outside has members, or none. */
export function membersOrNone<Type = JsonObject>(value: unknown): Untested<Type> {
  return isJsonObject(value) ? value : {}
}
