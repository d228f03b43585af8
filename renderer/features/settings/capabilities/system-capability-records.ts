/*
 * Defines the requests about capability preferences and checks both directions strictly. A request
 * is parsed to a copy, turned into method, path and body, and its answer is then held against that
 * same request. Anything unexpected ends in `ensure`, which throws "invalid", so callers get
 * either a fully checked value or an error. The wire format uses snake case, and the translation
 * to and from it happens only here.
 */
import { ownMember } from '@quillstead/types/json-object'

/** What is asked about the abilities that the product brings along, and how it must be answered. */

const SYSTEM_CAPABILITY_IDS = [
  'personal-agenda',
  'platform-time',
  'platform-memory',
  'web-applications',
  'task-hub',
  'personal-sources',
  'skill-creation',
  'computer-use',
  'browser-automation',
] as const

export type SystemCapabilityId = (typeof SYSTEM_CAPABILITY_IDS)[number]
export type SystemCapabilityProduct = 'kibu' | 'quillstead'

export type SystemCapabilityRequest =
  | { kind: 'read'; capabilityId: SystemCapabilityId }
  | { kind: 'update'; capabilityId: SystemCapabilityId; enabled: boolean; expectedRevision: number }
  | { kind: 'agentRead'; agentId: string; capabilityId: SystemCapabilityId }
  | {
      kind: 'agentUpdate'
      agentId: string
      capabilityId: SystemCapabilityId
      enabled: boolean
      disabledOperations: readonly string[]
      expectedRevision: number
    }

/** Whether an ability is switched on, for the whole account or for one agent. */
export interface SystemCapabilityPreference {
  capabilityId: SystemCapabilityId
  enabled: boolean
  revision: number
  disabledOperations: string[]
  /**
   * Present only when an agent was asked about. `effectiveEnabled` is true only if both the
   * account and the agent have the ability on.
   */
  agent?: {
    id: string
    accountEnabled: boolean
    effectiveEnabled: boolean
    operations: { key: string; title: string }[]
  }
}

export class SystemCapabilityPreferenceError extends Error {
  override readonly name = 'SystemCapabilityPreferenceError'
  /** "conflict": it has been changed elsewhere. */
  readonly code: 'invalid' | 'conflict' | 'unavailable'

  constructor(code: SystemCapabilityPreferenceError['code'], options?: ErrorOptions) {
    // The code doubles as the message.
    super(code, options)
    this.code = code
  }
}

/** A request has exactly the fields of its kind. */
export function parseSystemCapabilityRequest(value: unknown): SystemCapabilityRequest {
  const request = requireMembers(value)
  const fields = ownMember<readonly string[]>(FIELDS, String(request.kind))
  // Sorting makes the order of fields irrelevant: a "read" has to give "capabilityId,kind". A
  // missing or an additional field changes the string, and an unknown kind has no `fields` at all.
  ensure(fields && Object.keys(request).toSorted().join() === fields.toSorted().join())
  // Only `kind` has no check of its own and passes through `?? true`. A check that returns false
  // stays false.
  for (const field of fields) ensure(CHECKS[field]?.(request[field]) ?? true)
  const copy = request as unknown as SystemCapabilityRequest
  // The list is copied as well, so a caller who changes its array later doesn't alter a request
  // under way.
  return copy.kind === 'agentUpdate' ? { ...copy, disabledOperations: [...copy.disabledOperations] } : { ...copy }
}

export function buildSystemCapabilityCall(value: unknown, { product }: { product: unknown }) {
  const request = parseSystemCapabilityRequest(value)
  const isForAgent = 'agentId' in request
  // Agents' preferences exist for "kibu" only, so any other combination stops before a path is
  // built.
  ensure(product === 'kibu' || (product === 'quillstead' && !isForAgent))
  // Both parts go in unescaped, which relies on the parse above: the id has matched its pattern
  // and the capability is from the fixed list. An agent's place reads like "agents/<id>/task-hub".
  const place = isForAgent ? `agents/${request.agentId}/${request.capabilityId}` : request.capabilityId
  const path = `/v1/product-system-capabilities/${place}/preference`
  switch (request.kind) {
    case 'read':
      // The account's calls name the product, here in the query and for an update in the body. The
      // agents' calls leave it out.
      return { method: 'GET', path: `${path}?${new URLSearchParams({ product: String(product) })}` } as const
    case 'agentRead':
      return { method: 'GET', path } as const
    case 'update': {
      const { enabled, expectedRevision: expected_revision } = request
      return { method: 'PUT', path, body: { product, enabled, expected_revision } } as const
    }
    case 'agentUpdate': {
      const { enabled, disabledOperations: disabled_operations, expectedRevision: expected_revision } = request
      return { method: 'PUT', path, body: { enabled, disabled_operations, expected_revision } } as const
    }
  }
}

export function readSystemCapabilityAnswer(
  answer: unknown,
  request: SystemCapabilityRequest,
  product: SystemCapabilityProduct,
): SystemCapabilityPreference {
  const { status, data: body } = requireMembers(answer)
  const data = requireMembers(body)
  const { enabled, revision, disabled_operations: disabledOperations } = data
  // Only 200 counts, not other codes of success, and the answer has to be about the very
  // capability and product asked for.
  ensure(status === 200 && data.product === product && data.capability_id === request.capabilityId)
  ensure(typeof enabled === 'boolean' && isRevision(revision, Number.MAX_SAFE_INTEGER) && isKeyList(disabledOperations))
  // Applies to both kinds of update. With an expected revision of 7, an answer with 7 or 8 passes
  // and one with 6 is "invalid", as is one that doesn't repeat the wanted switch.
  if ('enabled' in request) ensure(enabled === request.enabled && revision >= request.expectedRevision)

  const preference: SystemCapabilityPreference = {
    capabilityId: request.capabilityId,
    enabled,
    revision,
    disabledOperations: [...disabledOperations],
  }
  if ('agentId' in request) return { ...preference, agent: readAgent(data, request, preference) }
  // The account's answer may leave out `subject_type`, but one that names an agent is refused.
  ensure(data.agent_id === undefined && (data.subject_type === undefined || data.subject_type === 'account'))
  return preference
}

export function isAgentId(value: unknown): value is string {
  // Hexadecimal groups of 8, 4, 4, 4 and 12 in lower case. Capitals are refused, so one agent
  // can't appear under two spellings.
  return typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(value)
}

type AgentRequest = Extract<SystemCapabilityRequest, { agentId: string }>
type Fields = Partial<Record<string, unknown>>

/**
 * The limit for requests, 2147483647. Answers are read up to the largest integer that a number
 * holds exactly.
 */
const MAX_EXPECTED_REVISION = 2 ** 31 - 1
const MAX_OPERATIONS = 10_000
const MAX_TITLE_LENGTH = 2000

const FIELDS = {
  read: ['kind', 'capabilityId'],
  update: ['kind', 'capabilityId', 'enabled', 'expectedRevision'],
  agentRead: ['kind', 'agentId', 'capabilityId'],
  agentUpdate: ['kind', 'agentId', 'capabilityId', 'enabled', 'disabledOperations', 'expectedRevision'],
} as const

const CHECKS: Partial<Record<string, (value: unknown) => boolean>> = {
  capabilityId: (value) => SYSTEM_CAPABILITY_IDS.some((id) => id === value),
  enabled: (value) => typeof value === 'boolean',
  expectedRevision: (value) => isRevision(value, MAX_EXPECTED_REVISION),
  agentId: isAgentId,
  disabledOperations: isKeyList,
}

function readAgent(data: Fields, request: AgentRequest, { enabled, disabledOperations }: SystemCapabilityPreference) {
  const { account_enabled: accountEnabled, effective_enabled: effectiveEnabled } = data
  ensure(data.subject_type === 'agent')
  ensure(data.agent_id === request.agentId && data.subject_id === request.agentId)
  // With the account off and the agent on, `effective_enabled` has to be false. An answer that
  // contradicts itself is refused.
  ensure(typeof accountEnabled === 'boolean' && effectiveEnabled === (accountEnabled && enabled))
  if (request.kind === 'agentUpdate') {
    const wanted = request.disabledOperations
    // Neither list has duplicates, so equal length and inclusion mean the same set. The order may
    // differ: a, b matches b, a.
    ensure(disabledOperations.length === wanted.length && disabledOperations.every((key) => wanted.includes(key)))
  }
  ensure(Array.isArray(data.operations) && data.operations.length <= MAX_OPERATIONS)
  const operations = (data.operations as unknown[]).map((operation) => {
    const { key, title } = requireMembers(operation)
    ensure(typeof title === 'string' && title.trim() !== '' && title.length <= MAX_TITLE_LENGTH)
    // The cast is provisional, as the keys are checked together below, where duplicates show too.
    return { key: key as string, title }
  })
  ensure(isKeyList(operations.map(({ key }) => key)))
  return {
    id: request.agentId,
    accountEnabled,
    effectiveEnabled,
    operations,
  }
}

function isKeyList(value: unknown): value is string[] {
  // Anything but an array becomes a list with one bad key and fails the next check. An empty array
  // passes.
  const keys: unknown[] = Array.isArray(value) ? value : [undefined]
  const areKeys = keys.every((key) => typeof key === 'string' && /^[\w.:@-]{1,128}$/.test(key))
  return areKeys && new Set(keys).size === keys.length
}

function isRevision(value: unknown, max: number): value is number {
  // Revisions start at 1, so 0 is refused, as are fractions and numeric strings.
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= max
}

function requireMembers(value: unknown): Fields {
  ensure(typeof value === 'object' && value !== null && !Array.isArray(value))
  return value as Fields
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new SystemCapabilityPreferenceError('invalid')
}
