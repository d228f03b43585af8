/*
 * Checks how sign-in replies become one line for the user, where a redirect may lead, and when an
 * account counts as having a password. Each table pairs inputs with expected results, awkward ones
 * included.
 */
import { expect, test } from 'vitest'
import { authErrorMessage } from './auth-messages.ts'
import { sanitizeAuthRedirect, sanitizePasswordSetupRedirect, userHasPassword } from './auth-redirect.ts'

/**
 * The nested `msg` wins over a general validation message or none; with an empty `errors` list the
 * general message stays.
 */
const validation = { details: { errors: [{ msg: '邮箱无效' }] } }

test.each([
  [{ detail: { message: ' 密码错误 ' }, message: 'x' }, '密码错误'],
  [{ detail: ' ', message: { detail: '密码错误' } }, '密码错误'],
  [{ message: '请求参数验证失败', data: validation }, '邮箱无效'],
  [{ message: '数据验证失败', data: { details: { errors: [] } } }, '数据验证失败'],
  [{ data: validation }, '邮箱无效'],
  [null, '登录失败'],
  [{ message: 'SES SMTP said 554' }, 'The verification email could not be sent. Check the address or try again later.'],
])('%j reads "%s"', (reply, message) => {
  expect(authErrorMessage(reply, '登录失败')).toBe(message)
})

// An array yields its first entry. Browsers read a backslash as a slash and drop tabs, so those
// two rows would also lead to another host.
test.each([
  [' /a?b=1#c ', '/a?b=1#c'],
  [['/a', '/b'], '/a'],
  ['a', '/home'],
  ['//evil.test', '/home'],
  ['/\\evil.test', '/home'],
  ['/\t/evil.test', '/home'],
  ['/authorize', '/home'],
  [undefined, '/home'],
])('%j leads to %s', (value, path) => {
  expect(sanitizeAuthRedirect(value, '/home')).toBe(path)
})

test('setting a password never leads back to itself', () => {
  expect(sanitizePasswordSetupRedirect('/setup-password?redirect=/a')).toBe('/')
  expect(sanitizePasswordSetupRedirect('/a')).toBe('/a')
})

test.each([
  [{ has_password: false, requires_password_setup: false }, false],
  [{ has_password: null, requires_password_setup: false }, true],
  [{}, false],
  [null, false],
])('%j has a password: %s', (user, expected) => {
  expect(userHasPassword(user)).toBe(expected)
})
