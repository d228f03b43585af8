/*
 * Compares a command's payload with its schema and gathers the defects it finds into one error
 * result, or returns null when there are none. Fields are checked first, one by one, then the
 * alias groups, and both rest on the same type test. Nothing is converted or changed on the way.
 */
import { createInvalidCommandPayloadResult, type CommandErrorResult } from './command-results.ts'
import {
  QUILLSTEAD_COMMAND_SCHEMAS,
  type CommandSchema,
  type PayloadFieldRule,
  type PayloadFieldType,
} from './payload-schemas.ts'

/** Null when the payload fits the command's schema. */
export function validateQuillsteadCommandPayload(command: string, payload: unknown): CommandErrorResult | null {
  // hasOwn keeps a command named `toString` from finding something on the prototype; like any
  // unknown name it ends in a defect.
  const schema = Object.hasOwn(QUILLSTEAD_COMMAND_SCHEMAS, command) ? QUILLSTEAD_COMMAND_SCHEMAS[command] : undefined
  const defects = schema ? payloadDefects(schema, payload) : ['payload schema is required']
  return defects.length > 0 ? createInvalidCommandPayloadResult(command, defects) : null
}

function payloadDefects({ fields, requiredAny }: CommandSchema, payload: unknown): string[] {
  if (payload === undefined) return []
  if (!matches('object', payload)) return ['payload must be object or undefined']
  const values = payload as Record<string, unknown>
  const valueOf = (name: string) => (Object.hasOwn(values, name) ? values[name] : undefined)

  const defects: string[] = []
  for (const [name, rule] of Object.entries(fields)) {
    // Null isn't taken for a missing value: a text field that holds null is reported as `must be
    // string`.
    const value = valueOf(name)
    if (value === undefined && rule.required) defects.push(`${name} is required`)
    if (value !== undefined && !fits(rule, value)) defects.push(`${name} must be ${[rule.type].flat().join('|')}`)
  }
  for (const names of requiredAny) {
    // An alias of the wrong type doesn't fill its group, so `{ connectionId: 5 }` can give two
    // defects: `connectionId must be string` and `connectionId|connection_id is required`.
    if (!names.some((name) => isUsable(fields[name], valueOf(name)))) defects.push(`${names.join('|')} is required`)
  }
  return defects
}

/** Unlike a required field, a group isn't satisfied by a blank text. */
function isUsable(rule: PayloadFieldRule | undefined, value: unknown): boolean {
  if (value === undefined) return false
  if (!rule) return true
  return fits(rule, value) && (typeof value !== 'string' || value.trim() !== '')
}

function fits({ type }: PayloadFieldRule, value: unknown): boolean {
  return typeof type === 'string' ? matches(type, value) : type.some((one) => matches(one, value))
}

function matches(type: PayloadFieldType, value: unknown): boolean {
  switch (type) {
    case 'number':
      // Number.isFinite converts nothing, so '5' fails just as NaN does.
      return Number.isFinite(value)
    case 'array':
      return Array.isArray(value)
    case 'object':
      return typeof value === 'object' && value !== null && !Array.isArray(value)
    default:
      return typeof value === type
  }
}
