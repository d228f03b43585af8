/*
 * Feeds thrown values of many shapes to the functions of ui-error.ts and pins the kind, text and
 * retry decision that come out. Rows that differ in one member show which rule wins when several
 * would fit. No wording is configured here, so the expected texts are the default Chinese ones.
 */
import { expect, test, vi } from 'vitest'
import { describeError, isNetworkError, networkFailureMessage, normalizeUiError } from './ui-error.ts'

/**
 * Passes every check of `readProductAgentError` as it stands. One member of a wrong type discards
 * the whole body: with `retryable: 'no'` the 404 decides instead.
 */
const agentBody = (members: object = {}) => ({
  schema_version: 'quillstead.product.agent.v1',
  code: 'quota',
  category: 'runtime',
  message: '额度不足',
  retryable: false,
  ...members,
})

// The two rows with 503 show the order of rules in `judge`: bare, it is worth a retry, but an
// agent body is looked at before the status, so its own message and `retryable: false` win.
test.each<[members: object, kind: string, message: string, retryable: boolean, presentation: string]>([
  [{ status: 503 }, 'server', '服务暂时异常，请稍后重试。', true, 'inline'],
  [{ status: 408 }, 'network', '暂时无法连接服务，请稍后重试。', true, 'inline'],
  [{ status: 0, code: 'NETWORK_UNAVAILABLE' }, 'network', '暂时无法连接服务，请稍后重试。', true, 'inline'],
  [{ code: 'DESKTOP_HTTP_FETCH_FAILED' }, 'network', '暂时无法连接服务，请稍后重试。', true, 'inline'],
  [{ status: 401 }, 'auth', '登录已过期，请重新登录。', false, 'toast'],
  [{ status: 429 }, 'rate_limit', '操作过于频繁，请稍后重试。', true, 'inline'],
  [{ status: 400, message: '邮箱无效' }, 'validation', '邮箱无效', false, 'inline'],
  [{ name: 'AbortError' }, 'cancelled', '操作已取消。', false, 'silent'],
  [{ name: 'AbortError', message: 'Timeout' }, 'timeout', '操作超时，请稍后重试。', true, 'inline'],
  [{ code: 'DEVICE_HOST_RESTORING', retryable: true }, 'server', '连接暂时不可用，请稍后重试。', true, 'inline'],
  [{ code: 'DEVICE_HOST_RESTORING', retryable: false }, 'unknown', 'boom', false, 'toast'],
  [{ code: 'UNAVAILABLE_MODEL', retryable: true }, 'unknown', 'boom', false, 'toast'],
  [{ status: 503, data: agentBody() }, 'server', '额度不足', false, 'inline'],
  [{ details: { detail: agentBody({ category: 'policy' }) } }, 'configuration', '额度不足', false, 'inline'],
  [
    { data: agentBody({ code: 'runtime_snapshot_invalid' }) },
    'server',
    '任务暂时无法启动，请稍后重新发送。',
    false,
    'inline',
  ],
  [{ status: 404, data: agentBody({ retryable: 'no' }) }, 'not_found', '目标不存在或已被删除。', false, 'inline'],
])('%o is %s: %s', (members, kind, message, retryable, presentation) => {
  // Rows without a message keep "boom", which the unknown kind passes on unchanged.
  const error = Object.assign(new Error('boom'), members)
  expect(normalizeUiError(error)).toMatchObject({ kind, message, retryable, presentation, cause: error })
})

test('the caller words what the failure leaves open, and nothing is too strange to be described', () => {
  expect(normalizeUiError({ status: 409 }, { fallbackMessage: '保存失败' }).message).toBe('保存失败')
  // A blank message counts as none, so the fallback is used.
  expect(normalizeUiError({ status: 422, message: ' ' }, { fallbackMessage: '保存失败' }).message).toBe('保存失败')
  // None of these holds a usable text or status, so the last rule of `judge` ends at the fallback.
  for (const thrown of [undefined, null, '', 0, {}, [], { message: 3, data: 'text' }]) {
    expect(describeError(thrown, '保存失败')).toBe('保存失败')
  }
  expect(describeError('磁盘已满', '保存失败')).toBe('磁盘已满')
  // `publicMessage` goes before the wording for 409, the caller's fallback and the error's own
  // message.
  const worded = Object.assign(new Error('The Run is active'), { status: 409, publicMessage: '请等待当前任务结束' })
  expect(describeError(worded, '发送失败')).toBe('请等待当前任务结束')
})

// Matching must not be too loose: "runtime output" contains "time out", and a failed module import
// starts like a failed fetch. A status of 404 outweighs the word "timeout" in the message.
test.each<[error: unknown, expected: boolean]>([
  ['Failed to fetch', true],
  ['Failed to fetch dynamically imported module', false],
  ['net::ERR_CONNECTION_REFUSED', true],
  ['connect timed out', true],
  ['请求超时: 1000ms', true],
  ['runtime output is broken', false],
  [{ status: 502 }, true],
  [{ status: 404, message: 'timeout' }, false],
  [{ status: 500, message: 'Internal error' }, false],
  [{ code: 'AUTH_REFRESH_UNAVAILABLE' }, true],
  [new DOMException('timeout', 'AbortError'), false],
])('%o is a network failure: %s', (error, expected) => {
  expect(isNetworkError(error)).toBe(expected)
})

test('a network failure names the cause that the user can mend', () => {
  expect(networkFailureMessage(new Error('net::ERR_PROXY_CONNECTION_FAILED'))).toContain('代理')
  expect(networkFailureMessage(new Error('connect timeout'), '登录')).toBe('登录超时，请检查网络连接后重试。')
  expect(networkFailureMessage('Failed to fetch', '登录')).toBe('登录暂时无法连接服务，请稍后重试。')
  // The same error that meant an unreachable service above now means a lost connection, because
  // the browser's state is asked too.
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  expect(networkFailureMessage('Failed to fetch')).toBe('网络连接已中断，请在恢复连接后重试。')
  vi.restoreAllMocks()
})
