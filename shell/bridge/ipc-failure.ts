/*
 * Turns whatever was thrown into a plain envelope that can be handed to a page. Scalar fields are
 * trimmed, cut and tested, and fall back to a default or null; the three free-form fields go
 * through one recursive copier. The copier's closure holds a count of visited values and the set
 * of objects on the current path, so a new one is made for each failure.
 */
import { DESKTOP_IPC_FAILURE_VERSION, type DesktopIpcFailure } from '@quillstead/types/desktop-bridge'
import { readMember } from '@quillstead/types/untested-values'
import { firstKeys } from './foreign-values.ts'
import { SENSITIVE_KEY_PATTERN } from './secret-keys.ts'

/** The page applies the same test. */
export { isDesktopIpcFailure as isQuillsteadIpcFailure } from '@quillstead/types/desktop-bridge'

const MAX_DEPTH = 6
const MAX_ENTRIES = 64
const MAX_TEXT = 2048
/** Depth and entries alone would still allow billions of values. */
const MAX_VALUES = 100_000

/** Takes any thrown value and never fails itself. */
export function quillsteadIpcFailure(thrown: unknown): DesktopIpcFailure {
  const member = (key: string) => readMember(thrown, key)
  // One copier serves the three copied fields, so they share its budget of values, and
  // `resourceRef` draws on it first.
  const copy = createSafeCopier()
  return Object.freeze({
    schemaVersion: DESKTOP_IPC_FAILURE_VERSION,
    ok: false,
    error: Object.freeze({
      name: shortText(member('name')) || 'Error',
      message: shortText(member('message')) || 'Desktop command failed',
      code: matching(/^[A-Za-z][A-Za-z0-9_]{1,95}$/, shortText(member('code'))) ?? 'DESKTOP_COMMAND_FAILED',
      runtimeCode: upperCaseCode(member('runtimeCode')),
      runtimeCategory: upperCaseCode(member('runtimeCategory')),
      retryable: member('retryable') === true,
      retryAfterMs: waitingTime(member('retryAfterMs')),
      correlationId: plainIdentifier(member('correlationId')),
      resourceRef: copy(member('resourceRef')),
      details: copy(member('details')),
      startupFailure: copy(member('startupFailure')),
    }),
  })
}

/** The value as an identifier that may be logged and handed on, or null. */
export function plainIdentifier(value: unknown): string | null {
  return matching(/^[A-Za-z0-9:._-]{1,256}$/, shortText(value))
}

function shortText(value: unknown): string {
  // Trimming comes before cutting, so leading blanks don't use up the 2048 characters.
  return typeof value === 'string' ? value.trim().slice(0, MAX_TEXT) : ''
}

function matching(pattern: RegExp, value: string): string | null {
  return pattern.test(value) ? value : null
}

function upperCaseCode(value: unknown): string | null {
  return matching(/^[A-Z][A-Z0-9_]{1,95}$/, shortText(value).toUpperCase())
}

function waitingTime(value: unknown): number | null {
  // `Number(' ')` is 0, so a blank string is ruled out first; otherwise it would read as a wait of
  // no time.
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')
  const milliseconds = isNumeric ? Number(value) : NaN
  return Number.isSafeInteger(milliseconds) && milliseconds >= 0 ? milliseconds : null
}

/** Copies plain data, without secrets and within bounds. What can't be copied becomes null. */
function createSafeCopier(): (value: unknown) => unknown {
  let values = 0
  // Holds just the objects between the root and the current value: a cycle becomes null, yet an
  // object that appears twice side by side is copied twice.
  const path = new Set<object>()

  function copy(value: unknown, depth: number): unknown {
    if (++values > MAX_VALUES) return null
    if (typeof value === 'boolean') return value
    if (typeof value === 'number') return Number.isFinite(value) ? value : null
    if (typeof value === 'string') return shortText(value)
    // Reached after the plain values have returned, so a number at depth 6 survives while an
    // object there becomes null.
    if (typeof value !== 'object' || value === null || depth >= MAX_DEPTH || path.has(value)) return null
    path.add(value)
    try {
      return Array.isArray(value) ? copyList(value, depth + 1) : copyRecord(value, depth + 1)
    } catch {
      return null
    } finally {
      path.delete(value)
    }
  }

  function copyList(list: unknown[], depth: number): unknown[] {
    const length = Math.min(list.length, MAX_ENTRIES)
    return Array.from({ length }, (_, index) => copy(readMember(list, String(index)), depth))
  }

  function copyRecord(record: object, depth: number): object {
    // The limit applies before the filter, so secret keys use up places: 64 keys with 4 secret
    // ones give 60.
    const keys = firstKeys(record, MAX_ENTRIES).filter((key) => !SENSITIVE_KEY_PATTERN.test(key))
    // `Object.fromEntries` defines own properties; assigning to a key named `__proto__` would
    // change the copy's prototype instead.
    return Object.fromEntries(keys.map((key) => [key, copy(readMember(record, key), depth)]))
  }

  return (value) => copy(value, 0)
}
