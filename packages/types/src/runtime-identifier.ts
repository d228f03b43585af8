const FORM = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
const NIL = '00000000-0000-0000-0000-000000000000'

/** Whether a value names something that the agent runtime keeps: a UUID of any version, in lower case. */
export function isRuntimeIdentifier(value: unknown): value is string {
  return hasUuidForm(value) && value !== NIL
}

export function hasUuidForm(value: unknown): value is string {
  return typeof value === 'string' && FORM.test(value)
}
