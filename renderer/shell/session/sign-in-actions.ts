/*
 * Sends the sign-in page's forms to the auth service and turns each outcome into one
 * `AuthActionResult`. Login and registration hand the tokens of an accepted reply to `setAuth`
 * before they report success; sending a code and resetting a password leave the held sign-in
 * alone. A declined request gets its message from the reply, while a thrown error goes through
 * `failure`, which treats network trouble separately. All but the code sending raise the shared
 * `loading` flag while they run.
 */
import type { Ref } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { memberOf, messageOf } from '../diagnostics/thrown-values.ts'
import { isNetworkError, networkFailureMessage } from '../diagnostics/ui-error.ts'
import { trackClientEvent, trackClientFailure } from '../telemetry/telemetry.ts'
import { translate } from '../text/translate.ts'
import type { EmailRegistration } from './auth-api.ts'
import { authErrorMessage, sanitizeAuthMessage } from './auth-messages.ts'
import { parseAuthTokenResponse, readUser, type AuthServiceReply, type AuthUser } from './auth-replies.ts'
import { askAuthService, AUTH_TIMEOUT_MS, type AuthAnswer } from './auth-service.ts'

export interface AuthActionResult {
  success: boolean
  /** For the user. */
  message: string
  /** What the service objects to, field by field. */
  errors?: unknown
}

export interface PasswordReset {
  email: string
  code: string
  new_password: string
  new_password_confirm: string
}

export type EmailCodeScene = 'register' | 'reset_password'

interface SignInActionsDependencies {
  loading: Ref<boolean>
  setAuth(accessToken: string, user: AuthUser, refreshToken?: string, loginSessionId?: string): void
}

/** What the forms of the sign-in page do. None of them rejects. */
export function createSignInActions({ loading, setAuth }: SignInActionsDependencies) {
  async function whileLoading(action: () => Promise<AuthActionResult>): Promise<AuthActionResult> {
    loading.value = true
    try {
      return await action()
    } finally {
      loading.value = false
    }
  }

  // The reply is read in full before `setAuth` is called. Should reading it throw, the sign-in
  // held so far stays untouched and the caller's catch reports a failure.
  function takeOver(reply: AuthServiceReply) {
    const signIn = readSignIn(reply)
    setAuth(signIn.access_token, signIn.user, signIn.refresh_token, signIn.login_session_id)
  }

  return {
    login: ({ identifier, password }: { identifier: string; password: string }) =>
      whileLoading(async () => {
        const method = { method: 'email' }
        trackClientEvent('client.auth.login_started', method)
        try {
          const answer = await askAuthService('/email/login', {
            body: { email: identifier, password, client_type: 'desktop' },
            headers: { 'Content-Type': 'application/json; charset=utf-8', Accept: 'application/json' },
            timeoutMs: AUTH_TIMEOUT_MS,
          })
          // A refusal arrives as an answer, not as an exception, so it is tracked here with its
          // status and a code of its own. The catch below covers what was thrown.
          if (!answer.accepted) {
            trackClientEvent(
              'client.auth.login_failed',
              { ...method, status: answer.status },
              {
                success: false,
                errorCode: 'auth_login_rejected',
                errorClass: 'AuthLoginRejected',
              },
            )
            return refusal(answer, say('signInFailed'))
          }
          // Comes before the success event: a reply that can't be taken over must count as
          // `login_failed`, not as a login.
          takeOver(answer.reply)
          trackClientEvent('client.auth.login_succeeded', method)
          return { success: true, message: say('signedIn') }
        } catch (error) {
          trackClientFailure('client.auth.login_failed', error, method)
          return failure(error, '登录', say('signInFailed'))
        }
      }),

    register: ({ email, code, username, password, confirmPassword }: EmailRegistration) =>
      whileLoading(async () => {
        const name = username?.trim()
        // Spreading an empty string or undefined adds nothing, so a username of blanks is trimmed
        // to '' and the field is left out of the request.
        const form = { email, code, ...(name && { username: name }), password, password_confirm: confirmPassword }
        try {
          const answer = await askAuthService('/email/register', { body: { ...form, client_type: 'desktop' } })
          if (!answer.accepted) return refusal(answer, say('registrationFailed'))
          takeOver(answer.reply)
          return { success: true, message: say('registered') }
        } catch (error) {
          return failure(error, '注册', say('registrationFailed'))
        }
      }),

    // Runs outside `whileLoading`, so asking for a code doesn't touch the `loading` flag.
    async sendEmailCode(email: string, scene: EmailCodeScene = 'register'): Promise<AuthActionResult> {
      try {
        const answer = await askAuthService('/email/send-code', { body: { email, scene } })
        return answer.accepted ? success(answer, say('codeSent')) : plainRefusal(answer, say('codeFailed'))
      } catch (error) {
        return failure(error, '验证码发送', say('codeFailed'))
      }
    },

    resetPassword: (form: PasswordReset) =>
      whileLoading(async () => {
        try {
          // `PasswordReset` already uses the field names that are sent, so the form goes out
          // unchanged.
          const answer = await askAuthService('/email/reset-password', { body: form })
          return answer.accepted
            ? success(answer, say('passwordReset'))
            : plainRefusal(answer, say('passwordResetFailed'))
        } catch (error) {
          return failure(error, '密码重置', say('passwordResetFailed'))
        }
      }),
  }
}

/** For the time before the page has its texts. */
const RESULTS = {
  signedIn: '登录成功',
  signInFailed: '登录失败',
  registered: '注册成功',
  registrationFailed: '注册失败',
  codeSent: '验证码已发送',
  codeFailed: '验证码发送失败',
  passwordReset: '密码重置成功',
  passwordResetFailed: '密码重置失败',
}

/**
 * The key doubles as the last part of the text's name: `codeSent` looks up
 * `dashboard.auth.forms.result.codeSent` and passes '验证码已发送' as the fallback. A new result needs
 * an entry in `RESULTS`.
 */
function say(result: keyof typeof RESULTS): string {
  return translate(`dashboard.auth.forms.result.${result}`, {}, RESULTS[result])
}

/** Some replies hold the user's fields among the tokens. */
function readSignIn(reply: AuthServiceReply) {
  // `user` is spread last, so what `readUser` finds replaces any `user` already in the data. The
  // reply itself isn't changed.
  return parseAuthTokenResponse({ data: { ...Object(reply.data), user: readUser(reply) } })
}

function success({ reply }: AuthAnswer, fallback: string): AuthActionResult {
  return { success: true, message: messageOf(reply) || fallback }
}

function plainRefusal({ reply }: AuthAnswer, fallback: string): AuthActionResult {
  return { success: false, message: authErrorMessage(reply, fallback) }
}

/**
 * Adds the service's field errors to the plain message. Login and registration use this; the other
 * two actions return the message alone.
 */
function refusal(answer: AuthAnswer, fallback: string): AuthActionResult {
  return { ...plainRefusal(answer, fallback), errors: memberOf(answer.reply.data, 'errors') }
}

/**
 * An error that isn't the network's has its text sanitized, with the fallback at hand. Network
 * trouble is logged and worded with the label: '登录' logs '登录请求暂时不可达'.
 */
function failure(error: unknown, label: string, fallback: string): AuthActionResult {
  if (!isNetworkError(error)) return { success: false, message: sanitizeAuthMessage(messageOf(error), fallback) }
  getLogger('AuthStore').warn(`${label}请求暂时不可达`, error)
  return { success: false, message: networkFailureMessage(error, label) }
}
