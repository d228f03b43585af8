/*
 * Feeds odd and malformed thrown values to `quillsteadIpcFailure` and compares the envelope it
 * builds. The first group looks at the scalar fields and their defaults, the second at `details`,
 * which goes through the recursive copier. The cases pin down the limits on depth, entries, text
 * and total work, so a changed limit shows up here as a changed number.
 */
import { describe, expect, it } from 'vitest'
import { isQuillsteadIpcFailure, quillsteadIpcFailure } from './ipc-failure.ts'

describe('a failure as a value', () => {
  // Rows name just the field under test, since `toMatchObject` ignores the others. 'x' falls back
  // because a code needs at least two characters, '9abc' because it must begin with a letter.
  it.each([
    [{ code: 'file_query_not_found' }, { code: 'file_query_not_found' }],
    [{ code: 'x' }, { code: 'DESKTOP_COMMAND_FAILED' }],
    [{ code: '9abc' }, { code: 'DESKTOP_COMMAND_FAILED' }],
    [{ runtimeCode: ' cursor_compacted ' }, { runtimeCode: 'CURSOR_COMPACTED' }],
    [{ retryAfterMs: '1500' }, { retryAfterMs: 1500 }],
    [{ retryAfterMs: -1 }, { retryAfterMs: null }],
    [{ retryAfterMs: 1.5 }, { retryAfterMs: null }],
    [{ retryAfterMs: ' ' }, { retryAfterMs: null }],
    [{ retryable: 'true' }, { retryable: false }],
    [{ correlationId: ' a:1 ' }, { correlationId: 'a:1' }],
    [{ correlationId: 'a b' }, { correlationId: null }],
    [{ message: ` ${'m'.repeat(3000)}` }, { message: 'm'.repeat(2048) }],
  ])('reads %j', (thrown, expected) => {
    expect(quillsteadIpcFailure(thrown).error).toMatchObject(expected)
  })

  it('carries the defaults for anything that is no object', () => {
    const defaults = { name: 'Error', message: 'Desktop command failed', code: 'DESKTOP_COMMAND_FAILED' }
    for (const thrown of ['text', undefined, null, 7n, Symbol('s')]) {
      const failure = quillsteadIpcFailure(thrown)
      expect(failure.error).toMatchObject({ ...defaults, runtimeCode: null, details: null, retryable: false })
      expect(isQuillsteadIpcFailure(failure)).toBe(true)
    }
    expect(isQuillsteadIpcFailure({ ...quillsteadIpcFailure('text'), ok: true })).toBe(false)
  })
})

describe('the details of a failure', () => {
  const copy = (details: unknown) => quillsteadIpcFailure({ details }).error.details

  it('keep six levels, and plain values below them', () => {
    const nest = (levels: number, innermost: unknown): unknown =>
      levels === 0 ? innermost : { next: nest(levels - 1, innermost) }
    // The root is at depth 0, so the seventh object sits at depth 6 and becomes null; with six
    // objects it is the number that sits at depth 6, and it stays.
    expect(copy(nest(7, 1))).toEqual(nest(6, null))
    expect(copy(nest(6, 1))).toEqual(nest(6, 1))
  })

  it('leave secrets out, though they count towards the 64 entries', () => {
    expect(copy({ refreshToken: 'r', reason: 'expired' })).toEqual({ reason: 'expired' })
    // 64 of the 70 keys are looked at, and the four token keys among them are dropped: 60 remain.
    const entries = Array.from({ length: 70 }, (_, index) => [index < 4 ? `token${index}` : `k${index}`, index])
    expect(Object.keys(copy(Object.fromEntries(entries)) as object)).toHaveLength(60)
  })

  it('turn into null what is no plain value', () => {
    // A Date has no own enumerable keys, so it ends up as an empty record.
    expect(copy([undefined, () => 1, 7n, NaN, new Date(0), ' a '])).toEqual([null, null, null, null, {}, 'a'])
  })

  it('survive cycles, throwing getters and revoked proxies', () => {
    const { proxy, revoke } = Proxy.revocable({}, {})
    revoke()
    const details: Record<string, unknown> = { ok: 1, proxy }
    details.self = details
    details.again = [details, { shared: 1 }]
    Object.defineProperty(details, 'bad', {
      enumerable: true,
      get() {
        throw new Error('getter')
      },
    })
    // `self` and the first item of `again` lead back to an object that is still being copied,
    // hence null, while `shared` is merely nested.
    expect(copy(details)).toEqual({ ok: 1, proxy: null, self: null, again: [null, { shared: 1 }], bad: null })
    expect(quillsteadIpcFailure(proxy).error.message).toBe('Desktop command failed')
  })

  it('keep a key named __proto__ as plain data', () => {
    const copied = copy(JSON.parse('{"__proto__":{"admin":true}}')) as { admin?: boolean }
    expect(copied.admin).toBeUndefined()
    expect(Object.keys(copied)).toEqual(['__proto__'])
  })

  it('are cut before they could block the shell', () => {
    // Each level repeats one shared array, so building it is cheap, but a full copy would visit
    // 64^6 values, about 69 billion.
    const dense = (levels: number): unknown => (levels === 0 ? 1 : Array<unknown>(64).fill(dense(levels - 1)))
    const startedAt = performance.now()
    copy(dense(6))
    copy(new Uint8Array(512 * 1024 * 1024))
    expect(performance.now() - startedAt).toBeLessThan(2000)
  })
})
