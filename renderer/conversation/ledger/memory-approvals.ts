/*
 * Decodes the descriptors of tool approvals that ask to remember something for good, and lays out
 * the text that the user gets to see. Both decoders let one shared function check the envelope
 * against a contract for their kind, then compare the document in it with the arguments and the
 * request of the same descriptor. There are three outcomes: undefined when the request is about
 * something else, an exception when it bears the marks but deviates anywhere, and otherwise an
 * approval built from checked values. The conditions of a claim become indented lines by
 * recursion.
 */
import { isJsonObject, type JsonObject, membersOrNone, ownMember } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import { ledgerText } from './ledger-texts.ts'
import { membersOrUndefined } from './wire-readers.ts'

/** Leave to remember something for good. */
export interface MemoryApproval {
  title: string
  description: string
  /**
   * Given for a publication only; a fact about the user leaves it out.
   */
  tool?: string
  /**
   * The id is the scope_id of a publication. A fact about the user has a kind but no id.
   */
  memoryScope: { kind: 'account' | 'agent'; id?: string }
  operation: { label: string; detail: string; detailMode: 'text' }
}

/**
 * A fact about the user, for all later conversations. Whatever bears a mark of such a request has to be one to the
 * letter: it never passes for an ordinary one. Other descriptors give nothing.
 */
export function decodeUserMemoryApproval(descriptor: JsonObject): MemoryApproval | undefined {
  // Undefined here means that no mark was found. A marked document that breaks the contract has
  // already thrown inside documentOf.
  const document = documentOf(descriptor, USER_MEMORY)
  if (!document) return undefined
  const { scope, fact_key, content, request } = document
  const given = membersOrNone(descriptor.arguments)
  // The user reads the document, while the arguments stand beside it in the descriptor. Both must
  // hold the same key and content, or the approval would be given for other words than those
  // shown. A fact_key has 2 to 64 characters: "a" is too short, "home.city" passes.
  const isValid =
    scope === 'account' &&
    /^[a-z][a-z0-9_.-]{1,63}$/.test(textOrEmpty(fact_key)) &&
    isTextWithin(content, 2000) &&
    hasExactKeys(given, ['fact_key', 'content']) &&
    given.fact_key === fact_key &&
    given.content === content &&
    isSameRequest(request, descriptor.request)
  if (!isValid) refuse(USER_MEMORY)
  return {
    title: ledgerText('questions.memory.title'),
    description: ledgerText('questions.memory.forAccount'),
    memoryScope: { kind: 'account' },
    operation: operationOf(textOrEmpty(content)),
  }
}

/** An experience that has been evaluated, for all conversations of the account or of one agent. The rest is as above. */
export function decodeMemoryPublicationApproval(descriptor: JsonObject): MemoryApproval | undefined {
  // The same split as above: undefined for another matter, an exception for a marked document that
  // deviates.
  const document = documentOf(descriptor, MEMORY_PUBLICATION)
  if (!document) return undefined
  const { proposal_id, evaluation_id, scope, scope_id, claim_ref, canonical_statement, request } = document
  const claim = membersOrNone(document.claim)
  const conditions = membersOrUndefined(claim.conditions)
  const given = membersOrNone(descriptor.arguments)
  // The arguments name only the proposal, so the text of the claim comes from the document alone.
  // At most 50 conditions are allowed, counted at the top level: a condition that holds a list of
  // ten counts as one.
  const isValid =
    (scope === 'agent' || scope === 'account') &&
    [proposal_id, evaluation_id, scope_id].every(isRuntimeIdentifier) &&
    hasExactKeys(given, ['proposal_id']) &&
    given.proposal_id === proposal_id &&
    hasExactKeys(claim, ['kind', 'claim', 'conditions', 'outcome', 'sensitivity']) &&
    ['semantic', 'procedure', 'failure', 'preference'].includes(textOrEmpty(claim.kind)) &&
    ['private', 'internal'].includes(textOrEmpty(claim.sensitivity)) &&
    isTextWithin(claim.claim, 8000) &&
    isTextWithin(claim.outcome, 128) &&
    conditions !== undefined &&
    Object.keys(conditions).length <= 50 &&
    isStrictContentRef(claim_ref, CLAIM_TYPES) &&
    isStrictContentRef(canonical_statement, STATEMENT_TYPES) &&
    isSameRequest(request, descriptor.request)
  // As refuse never returns, conditions counts as defined from here on, and the type checker knows
  // it, too.
  if (!isValid) refuse(MEMORY_PUBLICATION)
  // The scope has been checked to be one of two words, so whatever isn't the agent is the account.
  const isForAgent = scope === 'agent'
  return {
    title: ledgerText(isForAgent ? 'questions.memory.agentTitle' : 'questions.memory.accountTitle'),
    description: paragraphs(
      ledgerText(isForAgent ? 'questions.memory.forAgent' : 'questions.memory.forAccount'),
      ledgerText('questions.memory.onlyThisVersion'),
    ),
    tool: MEMORY_PUBLICATION.tool,
    memoryScope: { kind: isForAgent ? 'agent' : 'account', id: textOrEmpty(scope_id) },
    operation: operationOf(
      paragraphs(
        textOrEmpty(claim.claim),
        Object.keys(conditions).length > 0 &&
          `${ledgerText('questions.memory.conditions')}\n${formatApprovalConditions(conditions)}`,
        ledgerText('questions.memory.purpose', { purpose: claim.outcome }),
      ),
    ),
  }
}

/** The reference to what a tool is asked to do, if it is one to the letter. */
export function checkJsonRequestRef(value: unknown): JsonObject | undefined {
  // Gives back the very object that came in, not a copy. An additional member or another media
  // type makes it undefined.
  return isStrictContentRef(value, ['application/json']) ? value : undefined
}

/** One line for each value, indented below the group that it belongs to. */
export function formatApprovalConditions(conditions: JsonObject): string {
  // Only the names at the top level are translated, and only those known to the map. A name such
  // as "region", and each name further down, is shown as it came.
  const entries = Object.entries(conditions).map(([key, value]): Entry => [CONDITION_LABELS.get(key)?.() ?? key, value])
  return conditionLines(entries, '').join('\n')
}

/**
 * What one kind of request must look like. Both the search for marks and the strict check in
 * documentOf read from it, so a change here moves both.
 */
interface MemoryContract {
  tool: string
  mediaType: string
  schema: string
  keys: readonly string[]
  /**
   * The upper limit for the byte_length that the detail states.
   */
  maxBytes: number
  violation: string
}

/**
 * The endings "+json" and "v1" matter: documentOf cuts them off to recognize relatives of this
 * format as well.
 */
const USER_MEMORY: MemoryContract = {
  tool: 'user_memory_remember',
  mediaType: 'application/vnd.quillstead.user-memory-approval+json',
  schema: 'quillstead.user-memory.approval.v1',
  keys: ['schema', 'scope', 'fact_key', 'content', 'request'],
  maxBytes: 16_384,
  violation: 'Agent Runtime Memory approval violates the product contract',
}

const MEMORY_PUBLICATION: MemoryContract = {
  tool: 'experience__publish__v1',
  mediaType: 'application/vnd.quillstead.agent-memory-publication-approval+json',
  schema: 'quillstead.agent-memory.publication-approval.v1',
  keys: [
    'schema',
    'proposal_id',
    'evaluation_id',
    'scope',
    'scope_id',
    'claim',
    'claim_ref',
    'canonical_statement',
    'request',
  ],
  maxBytes: 1_048_576,
  violation: 'Agent Runtime Memory publication approval violates the product contract',
}

/**
 * Compared as whole words. A marked request with any other prompt schema is refused, so a further
 * version needs an entry here first.
 */
const PROMPT_SCHEMAS = ['quillstead.tool.approval.prompt.v4', 'tavel.tool.approval.prompt.v3']
const CLAIM_TYPES = [
  'application/vnd.quillstead.experience-claim.v2+json',
  'application/vnd.tavel.experience-claim+json',
]
const STATEMENT_TYPES = ['application/vnd.tavel.evolution-approval.v2+text']

/** What is to be remembered, as the request itself carries it; nothing when the request is about something else. */
function documentOf(descriptor: JsonObject, contract: MemoryContract): JsonObject | undefined {
  const { tool, schema, capability_detail } = descriptor
  const detail = membersOrNone(capability_detail)
  const document = membersOrNone(detail.content_json)
  // The marks are looser than the contract on purpose of the check below. A schema
  // "quillstead.user-memory.approval.v2" still starts with the part before "v1", so it is marked,
  // then fails and throws instead of passing as an ordinary request. The name of the tool alone is
  // a mark only if there is a capability_detail.
  const isMarked =
    textOrEmpty(detail.media_type).startsWith(contract.mediaType.replace(/\+json$/, '')) ||
    textOrEmpty(document.schema).startsWith(contract.schema.replace(/v1$/, '')) ||
    (tool === contract.tool && capability_detail != null)
  if (!isMarked) return undefined
  // Here everything has to match in full. A session_reusable that is missing is refused just like
  // true, and content_text has to be null, not merely absent.
  const isValid =
    tool === contract.tool &&
    PROMPT_SCHEMAS.includes(textOrEmpty(schema)) &&
    descriptor.session_reusable === false &&
    detail.media_type === contract.mediaType &&
    detail.content_text === null &&
    isLength(detail.byte_length) &&
    detail.byte_length <= contract.maxBytes &&
    isDigest(detail.sha256) &&
    hasExactKeys(document, contract.keys) &&
    document.schema === contract.schema
  return isValid ? document : refuse(contract)
}

/**
 * The return type never lets callers use this as the end of a branch, so that what follows counts
 * as checked.
 */
function refuse({ violation }: MemoryContract): never {
  throw new Error(violation)
}

function operationOf(detail: string): MemoryApproval['operation'] {
  return { label: ledgerText('questions.memory.content'), detail, detailMode: 'text' }
}

/**
 * Drops false and empty texts first, so a part that is left out leaves no gap of blank lines.
 */
function paragraphs(...texts: (string | false)[]): string {
  return texts.filter(Boolean).join('\n\n')
}

/**
 * Serves twice: as the exact set of members of a reference, and as the list of what two references
 * must have in common.
 */
const REF_KEYS = ['content_id', 'media_type', 'byte_length', 'sha256']

function isStrictContentRef(value: unknown, mediaTypes: readonly string[]): value is JsonObject {
  return (
    isJsonObject(value) &&
    hasExactKeys(value, REF_KEYS) &&
    isRuntimeIdentifier(value.content_id) &&
    mediaTypes.includes(textOrEmpty(value.media_type)) &&
    isLength(value.byte_length) &&
    isDigest(value.sha256)
  )
}

/**
 * Both sides must be valid references first. Without the tests for undefined, two missing requests
 * could pass for the same one.
 */
function isSameRequest(one: unknown, other: unknown): boolean {
  const [first, second] = [checkJsonRequestRef(one), checkJsonRequestRef(other)]
  return first !== undefined && second !== undefined && REF_KEYS.every((key) => first[key] === second[key])
}

/**
 * The equal count rules out additional members, and the search rules out missing ones; their order
 * doesn't matter. Five members against four keys fail, even if all four are there. A member that
 * is undefined counts as missing.
 */
function hasExactKeys(value: JsonObject, keys: readonly string[]): boolean {
  return Object.keys(value).length === keys.length && keys.every((key) => ownMember(value, key) !== undefined)
}

/**
 * The limit counts bytes of UTF-8, not characters: 1500 times "ä" makes 3000 bytes and is too long
 * for 2000. Text of nothing but white space fails, too.
 */
function isTextWithin(value: unknown, maxBytes: number): boolean {
  return textOrEmpty(value).trim() !== '' && utf8Length(textOrEmpty(value)) <= maxBytes
}

/**
 * Zero fails, so does a number written as text, since isSafeInteger converts nothing.
 */
function isLength(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0
}

function isDigest(value: unknown): boolean {
  return /^[0-9a-f]{64}$/.test(textOrEmpty(value))
}

type Entry = readonly [label: string, value: unknown]

/**
 * Functions instead of texts, so that each label is looked up when it is needed and not once when
 * the module loads.
 */
const CONDITION_LABELS = new Map([
  ['nature', () => ledgerText('questions.conditions.nature')],
  ['note', () => ledgerText('questions.conditions.note')],
  ['scope', () => ledgerText('questions.conditions.scope')],
  ['source', () => ledgerText('questions.conditions.source')],
])

/**
 * Goes down depth first, two more spaces for each level. With { scope: { region: "eu" } } the line
 * for scope stays without a value, and the one for region follows indented below it. Further lines
 * of a longer text get the inner indentation, so they stay under their label.
 */
function conditionLines(entries: readonly Entry[], indent: string): string[] {
  return entries.flatMap(([label, value]) => {
    const inner = `${indent}  `
    const children = childrenOf(value)
    const text = children.length > 0 ? '' : scalarText(value).replaceAll('\n', `\n${inner}`)
    const line = indent + ledgerText('questions.conditions.entry', { label, value: text })
    // A group has no value of its own, so white space that the entry text leaves at its end is cut
    // off.
    return [children.length > 0 ? line.trimEnd() : line, ...conditionLines(children, inner)]
  })
}

/**
 * Elements of a list are labelled from 1: ["a", "b"] gives "1" and "2". An empty list or object
 * has no children and is therefore worded by scalarText.
 */
function childrenOf(value: unknown): Entry[] {
  if (Array.isArray(value)) return value.map((element: unknown, index) => [String(index + 1), element])
  return isJsonObject(value) ? Object.entries(value) : []
}

/**
 * Lists and objects get here only when they are empty, because conditionLines asks for a text only
 * where there are no children.
 */
function scalarText(value: unknown): string {
  if (Array.isArray(value)) return ledgerText('questions.conditions.emptyList')
  if (isJsonObject(value)) return ledgerText('questions.conditions.emptyObject')
  if (value === null) return ledgerText('questions.conditions.notSet')
  if (value === '') return ledgerText('questions.conditions.emptyText')
  if (typeof value === 'boolean') return ledgerText(value ? 'questions.conditions.yes' : 'questions.conditions.no')
  return String(value)
}
