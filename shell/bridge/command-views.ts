/** What the log may tell of a command's payload and result: keys, counts and plain identifiers, never contents. */
import { readMember } from '@quillstead/types/untested-values'
import { firstKeys } from './foreign-values.ts'
import { SENSITIVE_KEY_PATTERN } from './secret-keys.ts'

const CONVERSATION_KEYS = ['conversationId', 'conversation_id']
const LINKED_KEYS = [
  ...CONVERSATION_KEYS,
  'sourceConversationId',
  'source_conversation_id',
  'targetConversationId',
  'target_conversation_id',
  'activityId',
  'activity_id',
  'workItemId',
  'work_item_id',
  'runId',
  'run_id',
  'turnId',
  'turn_id',
]
/**
 * Payload values reach the log for these keys alone, so adding a key here publishes its value.
 * Other keys that aren't sensitive show by name only.
 */
const PAYLOAD_VALUE_ALLOWLIST = new Set(['workspaceId', 'workspace_id', ...LINKED_KEYS, 'command', 'method'])
const RESULT_IDENTIFIER_KEYS = ['id', ...LINKED_KEYS]
const MAX_KEYS = 20
const MAX_VALUE_LENGTH = 160

export function describePayload(payload: unknown): object {
  // typeof calls an array 'object', so arrays are named apart; null is reported as 'object'.
  if (!isRecord(payload)) return { payloadType: Array.isArray(payload) ? 'array' : typeof payload }
  const keys = Object.keys(payload)
  // Sensitive keys drop out before the allowlist is consulted, so a key that matched both would
  // still not show its value.
  const plainKeys = keys.filter((key) => !SENSITIVE_KEY_PATTERN.test(key))
  const identifiers = plainKeys
    .filter((key) => PAYLOAD_VALUE_ALLOWLIST.has(key))
    .flatMap((key): [string, string][] => {
      // A null value becomes '' and is kept, which tells a key sent empty from one not sent.
      // Objects and arrays are skipped.
      const value = readMember(payload, key) ?? ''
      return isPlain(value) ? [[key, cut(value)]] : []
    })
  // The count covers all keys, redacted ones too, and so reveals a cut list: 25 plain keys give a
  // count of 25 and 20 names.
  return {
    payloadKeyCount: keys.length,
    payloadKeys: plainKeys.slice(0, MAX_KEYS),
    redactedPayloadKeys: keys.filter((key) => SENSITIVE_KEY_PATTERN.test(key)),
    ...(identifiers.length > 0 && { identifiers: Object.fromEntries(identifiers) }),
  }
}

export function describeResult(result: unknown): object {
  if (Array.isArray(result)) return { resultType: 'array', resultCount: result.length }
  if (!isRecord(result)) return { resultType: typeof result }
  // Tries the spellings in the order given and takes the first usable one. A holder that is
  // missing or an array gives ''.
  const member = (holder: string, ...keys: string[]) => {
    const value = readMember(result, holder)
    return isRecord(value) ? firstPlain(keys.map((key) => readMember(value, key))) : ''
  }
  // Empty identifiers are filtered out here, unlike in the payload's view. Dotted names keep a
  // nested id apart from the result's own: { id: 'c1', run: { run_id: 'r1' } } gives id 'c1' and
  // run.id 'r1'.
  const identifiers = Object.entries({
    ...Object.fromEntries(RESULT_IDENTIFIER_KEYS.map((key) => [key, firstPlain([readMember(result, key)])])),
    'conversation.id': member('conversation', 'id', 'conversation_id', 'conversationId'),
    'activity.id': member('activity', 'id', 'activity_id', 'activityId'),
    'activity.parentId': member('activity', 'parentId', 'parent_id'),
    'run.id': member('run', 'id', 'run_id', 'runId'),
    'run.conversationId': member('run', ...CONVERSATION_KEYS),
  }).filter(([, value]) => value !== '')
  return {
    resultType: 'object',
    resultKeys: firstKeys(result, MAX_KEYS),
    ...(identifiers.length > 0 && { resultIdentifiers: Object.fromEntries(identifiers) }),
  }
}

/**
 * '' stands for no value. Numbers and booleans become text before the test, so 0 and false
 * survive: [null, 0] gives '0'.
 */
function firstPlain(values: unknown[]): string {
  return values.map((value) => (isPlain(value) ? cut(value) : '')).find((value) => value !== '') ?? ''
}

function isRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function isPlain(value: unknown): value is string | number | boolean {
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
}

function cut(value: string | number | boolean): string {
  const text = String(value)
  // A text of exactly 160 characters stays whole; one of 200 becomes 163 with the dots.
  return text.length > MAX_VALUE_LENGTH ? `${text.slice(0, MAX_VALUE_LENGTH)}...` : text
}
