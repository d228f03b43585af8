/** A UUID as they are made today: of version 1 to 8, in lower case. */
export function isCanonicalUuid(value: unknown): value is string {
  return typeof value === 'string' && UUID_PATTERN.test(value)
}

/** The same in either case, as the product service names tenants, conversations and streams. */
export function isUuidText(value: unknown): value is string {
  return typeof value === 'string' && UUID_TEXT_PATTERN.test(value)
}

/** Whether a value names something that the agent runtime keeps: a UUID of any version, in lower case. */
export function isRuntimeIdentifier(value: unknown): value is string {
  return hasUuidForm(value) && value !== NIL
}

export function hasUuidForm(value: unknown): value is string {
  return typeof value === 'string' && FORM.test(value)
}

const UUID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const UUID_TEXT_PATTERN = new RegExp(UUID_PATTERN, 'i')
const FORM = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
const NIL = '00000000-0000-0000-0000-000000000000'
