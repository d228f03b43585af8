/*
 * Checks what pages send along with list calls, read receipts and page limits, and gives back
 * values the port can work with. The readers of whole requests first make sure of a record, then
 * run its members through small checks that return the value or refuse with the request's own
 * code. Their results are new objects with the known keys alone, so a key that nobody reads here
 * is dropped without an error. The page limits skip the record and go straight to the range check.
 * Nothing is kept between calls.
 */
import type { Untested } from '@quillstead/types/json-object'
import type { CatalogListOptions, ReadReceiptRequest } from '@quillstead/types/product-requests'
import type { RuntimeProductPortErrorCode } from '../port-error.ts'
import { canonicalUuid, isDateTime, isPositiveU64, isRecord, isWholeNumber, isWholeU64, refuse } from './primitives.ts'

/** What pages may ask of lists, and how much at once. Of all values only sizes may be null, for their default. */

export type Lifecycle = 'active' | 'archived'

/**
 * All options may be left out, but the value itself must be a record, if only `{}`. An option left
 * out is still a key of the result, with the value undefined.
 */
export function productListConversationsOptions(value: unknown) {
  const code = 'INVALID_LIST_CONVERSATIONS_REQUEST'
  const options = requireMembers(value, code)
  return {
    page_size: pageSize(options.page_size, 100, code),
    conversation_id: optional(options.conversation_id, canonicalUuid, code),
    workspace_id: optional(options.workspace_id, canonicalUuid, code),
    lifecycle: optional(options.lifecycle, lifecycleOf, code),
    after: optional(
      options.after,
      (after) => {
        // Inside a given `after` both members are required, because they go to their checks
        // directly and not through `optional`.
        const { updated_at, conversation_id } = requireMembers(after, code)
        return { updated_at: dateTime(updated_at, code), conversation_id: canonicalUuid(conversation_id, code) }
      },
      code,
    ),
  }
}

/**
 * Unlike in `productListConversationsOptions`, `lifecycle` has to be given here: it is read
 * without `optional`, so undefined is refused.
 */
export function productListConversationCatalogV2Options(value: unknown) {
  const code = 'INVALID_LIST_CONVERSATION_CATALOG_V2_REQUEST'
  const options: Untested<CatalogListOptions> = requireMembers(value, code)
  return {
    page_size: pageSize(options.page_size, 100, code),
    lifecycle: lifecycleOf(options.lifecycle, code),
    conversation_id: optional(options.conversation_id, canonicalUuid, code),
    workspace_id: optional(options.workspace_id, canonicalUuid, code),
    after: optional(
      options.after,
      (after) => {
        const { snapshot_position, after_activity_at, after_conversation_id } = requireMembers(after, code)
        // The position may come as decimal text or as a number and leaves as a bigint. It is
        // tested first, since BigInt would throw its own error on other text instead of the
        // request's code.
        return {
          snapshot_position: isWholeU64(snapshot_position) ? BigInt(snapshot_position) : refuse(code),
          after_activity_at: dateTime(after_activity_at, code),
          after_conversation_id: canonicalUuid(after_conversation_id, code),
        }
      },
      code,
    ),
  }
}

/**
 * A page may hold up to 200 projects, yet a missing size still means 100. The false for
 * `include_archived` stands in after the check, so an explicit null is refused and not read as
 * false.
 */
export function productListCoordinationProjectsOptions(value: unknown) {
  const code = 'INVALID_LIST_COORDINATION_PROJECTS_REQUEST'
  const options = requireMembers(value, code)
  return {
    page_size: pageSize(options.page_size, 200, code),
    conversation_id: optional(options.conversation_id, canonicalUuid, code),
    include_archived: optional(options.include_archived, booleanOf, code) ?? false,
    after: optional(
      options.after,
      (after) => {
        const { updated_at, project_id } = requireMembers(after, code)
        return { updated_at: dateTime(updated_at, code), project_id: canonicalUuid(project_id, code) }
      },
      code,
    ),
  }
}

/** How far the user has seen a conversation, and when that was on the screen. */
export function productConversationReadReceiptRequest(value: unknown) {
  const code = 'INVALID_CONVERSATION_READ_RECEIPT'
  const { expected_home_epoch, seen_through, rendered_at }: Untested<ReadReceiptRequest> = requireMembers(value, code)
  // Both are tested before BigInt sees them. The epoch has to be positive, while the ledger
  // position need only be a whole number of 64 bits.
  if (!isPositiveU64(expected_home_epoch) || !isWholeU64(seen_through)) return refuse(code)
  return {
    expected_home_epoch: BigInt(expected_home_epoch),
    seen_through: BigInt(seen_through),
    rendered_at: dateTime(rendered_at, code),
  }
}

/**
 * Without a default: undefined is refused, as are 0 and 1001.
 */
export function boundedPageLimit(value: unknown): number {
  return bounded(value, 1, 1000, 'INVALID_PAGE_LIMIT')
}

/** In messages. */
export function boundedProjectionWindowLimit(value: unknown): number {
  return bounded(value, 1, 100, 'INVALID_PAGE_LIMIT')
}

export function boundedArtifactPageLimit(value: unknown): number {
  return bounded(value, 1, 200, 'INVALID_PAGE_LIMIT')
}

export function boundedResourcePageLimit(value: unknown): number {
  return bounded(value, 1, 1000, 'INVALID_RESOURCE_PAGE_LIMIT')
}

/**
 * Takes the range of an unsigned 32-bit integer, 0 to 4294967295; the caller names the code for a
 * refusal.
 */
export function boundedUnsignedInteger(value: unknown, code: RuntimeProductPortErrorCode): number {
  return bounded(value, 0, 2 ** 32 - 1, code)
}

/** For values that only an absent key leaves out. */
export function optional<Result>(
  value: unknown,
  read: (value: unknown, code: RuntimeProductPortErrorCode) => Result,
  code: RuntimeProductPortErrorCode,
): Result | undefined {
  // Null goes on to `read`, which decides about it; the readers used in this module refuse it.
  return value === undefined ? undefined : read(value, code)
}

export function lifecycleOf(value: unknown, code: RuntimeProductPortErrorCode): Lifecycle {
  return value === 'active' || value === 'archived' ? value : refuse(code)
}

function pageSize(value: unknown, max: number, code: RuntimeProductPortErrorCode): number {
  // `??` fills in for undefined and null alone, so a size of 0 stays 0 and is refused. The default
  // passes through the same range check, so a `max` below 100 would refuse a request that names no
  // size.
  return bounded(value ?? 100, 1, max, code)
}

function bounded(value: unknown, min: number, max: number, code: RuntimeProductPortErrorCode): number {
  // Out of range means refused, not clamped, and the text '50' is no number here.
  return isWholeNumber(value, min, max) ? value : refuse(code)
}

function requireMembers(value: unknown, code: RuntimeProductPortErrorCode): Record<string, unknown> {
  return isRecord(value) ? value : refuse(code)
}

function booleanOf(value: unknown, code: RuntimeProductPortErrorCode): boolean {
  return typeof value === 'boolean' ? value : refuse(code)
}

/**
 * Gives back the text as it came, without bringing it into one notation.
 */
function dateTime(value: unknown, code: RuntimeProductPortErrorCode): string {
  return isDateTime(value) ? value : refuse(code)
}
