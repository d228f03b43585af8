/*
 * Answers the requests that create accounts, sign people in and out, and change passwords and
 * profiles. Handlers check the input first, then do the slow password work, and only then write; a
 * `Refusal` thrown on the way ends the request before anything after it happens. Routes marked
 * `OPEN` work without a login, the others get theirs from `loginOf`. Account and login changes
 * that belong together share one store transaction, whose callback is synchronous, so sealing a
 * password has to be finished before it starts.
 */
import { Type } from '@fastify/type-provider-typebox'
import { describeUser, type Account, type Accounts } from '../accounts/accounts.ts'
import type { Login, Logins } from '../accounts/logins.ts'
import type { MailCodes } from '../accounts/mail-codes.ts'
import type { Passwords } from '../accounts/passwords.ts'
import { checkEmail, checkNewPassword, checkUsername } from '../accounts/rules.ts'
import { OPEN, type CloudApp } from '../app.ts'
import { bearerOf, loginOf } from '../guard.ts'
import { accepted, languageOf, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import { EARLIER_CODE_HOLDS, PASSWORD_RESET } from '../texts.ts'

/**
 * `store` serves here only for its transactions; all reading and writing goes through the other
 * four.
 */
export interface AccountsDependencies {
  store: Store
  accounts: Accounts
  logins: Logins
  passwords: Passwords
  mailCodes: MailCodes
}

/** Accounts, their passwords and their logins. */
export function serveAccounts(app: CloudApp, dependencies: AccountsDependencies): void {
  const { store, accounts, logins, passwords, mailCodes } = dependencies

  // Gives registration and sign-in the same answer. Both call it inside a transaction, since it
  // begins a login.
  function beginLogin(account: Account) {
    return { token: logins.begin(account.id), user: describeUser(account) }
  }

  /** The code first: only who has it may learn whether the address has an account. */
  function requireCode(email: string, purpose: 'register' | 'reset_password', code: string): void {
    // A right code is used up by this check, so callers do everything that may refuse the input
    // before it; otherwise a mistyped password would cost the person their code. Any outcome
    // besides `right` and `wrong` is reported as `code_over`.
    const outcome = mailCodes.check(email, purpose, code)
    if (outcome !== 'right') throw new Refusal(outcome === 'wrong' ? 'code_wrong' : 'code_over')
  }

  // A login whose account can't be found is treated like one that has ended, so the person is
  // asked to sign in again.
  function accountOf(login: Login): Account {
    const account = accounts.find(login.accountId)
    if (!account) throw new Refusal('signed_out')
    return account
  }

  app.post('/api/v1/auth/email/send-code', { ...OPEN, schema: { body: CodeRequest } }, async (request) => {
    const language = languageOf(request)
    // Accounts are not looked up here, so the answer can't tell whether the address has one. It
    // only says whether an earlier code still holds.
    const { isEarlier } = mailCodes.send(checkEmail(request.body.email), request.body.scene, language)
    return accepted(null, (isEarlier ? EARLIER_CODE_HOLDS : mailCodes.place)[language])
  })

  app.post('/api/v1/auth/email/register', { ...OPEN, schema: { body: Registration } }, async ({ body }) => {
    const email = checkEmail(body.email)
    // A missing username and one of blanks, such as `"  "`, both count as not given and are left
    // to `accounts.create`; anything else must pass `checkUsername`.
    const username = body.username?.trim() ? checkUsername(body.username) : undefined
    checkNewPassword(body.password, body.password_confirm)
    // Sealed before the code is checked, so that nothing is awaited between using up the code and
    // creating the account.
    const password = await passwords.seal(body.password)
    requireCode(email, 'register', body.code)
    return accepted(
      store.transaction(() => {
        // Stands after the code check on purpose: only somebody who can read the address's mail
        // gets to see `account_exists`.
        if (accounts.findByEmail(email)) throw new Refusal('account_exists')
        return beginLogin(accounts.create(email, username, password))
      }),
    )
  })

  app.post('/api/v1/auth/email/login', { ...OPEN, schema: { body: SignIn } }, async ({ body }) => {
    // Only trimmed and lowercased, not checked: a malformed address finds no account and gets the
    // same answer as a wrong password.
    const email = body.email.trim().toLowerCase()
    // `null` both for an unknown address and for an account without a password; `isRight` is
    // called in either case, so all three situations take the same path.
    const sealed = accounts.findByEmail(email)?.password ?? null
    const isRight = await passwords.isRight(email, body.password, sealed)
    // Read again because the check above was awaited. If a reset replaced the password meanwhile,
    // the sealed values differ and no login begins with the old one.
    const account = accounts.findByEmail(email)
    // It may have been changed in the meantime, which ended every login.
    if (!isRight || account?.password !== sealed) throw new Refusal('wrong_sign_in')
    return accepted(store.transaction(() => beginLogin(account)))
  })

  app.post('/api/v1/auth/email/reset-password', { ...OPEN, schema: { body: PasswordReset } }, async (request) => {
    const { body } = request
    const email = checkEmail(body.email)
    checkNewPassword(body.new_password, body.new_password_confirm)
    const password = await passwords.seal(body.new_password)
    requireCode(email, 'reset_password', body.code)
    const account = accounts.findByEmail(email)
    // Reached only with a right code, so this tells nobody else that the account is missing.
    if (!account) throw new Refusal('account_missing')
    // Password and logins change together: a new password with the old logins still running would
    // leave in whoever the reset was meant to put out.
    store.transaction(() => {
      accounts.setPassword(account.id, password)
      logins.endOthers(account.id)
    })
    return accepted(null, PASSWORD_RESET[languageOf(request)])
  })

  app.post('/api/v1/auth/refresh', { ...OPEN, schema: { body: Refresh } }, async ({ body }) => {
    const credentials = logins.refresh(body.refresh_token)
    if (!credentials) throw new Refusal('login_over')
    return accepted(credentials)
  })

  // Whoever signs out must succeed, also when the login has ended already.
  app.post('/api/v1/auth/logout', OPEN, async (request) => {
    // Uses the bare token and not `loginOf`, because the access token may have expired or its
    // login may be over. Without a token there is nothing to end, and the answer is the same.
    const token = bearerOf(request)
    if (token) logins.end(token)
    return accepted(null)
  })

  app.get('/api/v1/auth/me', async (request) => {
    const login = loginOf(request)
    return accepted({ user: describeUser(accountOf(login)), login_session_id: login.id })
  })

  app.put('/api/v1/auth/me', { schema: { body: ProfileChange } }, async (request) => {
    const { email, username, full_name, bio, avatar_url } = request.body
    const account = accountOf(loginOf(request))
    if (email !== undefined && checkEmail(email) !== account.email) throw new Refusal('email_stays')
    // Only `undefined` keeps the old value. An empty string is stored, which is how a `bio` or
    // picture is cleared, but an empty username still has to pass `checkUsername`.
    const profile = {
      username: username === undefined ? account.username : checkUsername(username),
      full_name: full_name ?? account.full_name,
      bio: bio ?? account.bio,
      avatar_url: avatar_url ?? account.avatar_url,
    }
    accounts.setProfile(account.id, profile)
    return accepted({ user: describeUser({ ...account, ...profile }) })
  })

  app.put('/api/v1/auth/password', { schema: { body: PasswordChange } }, async (request) => {
    const { old_password, new_password, new_password_confirm } = request.body
    const login = loginOf(request)
    const account = accountOf(login)
    checkNewPassword(new_password, new_password_confirm)
    // The old password is asked for although the person is signed in, so an open login alone isn't
    // enough to take over the account.
    const isRight = await passwords.isRight(account.email, old_password, account.password)
    if (!isRight) throw new Refusal('wrong_old_password')
    const password = await passwords.seal(new_password)
    store.transaction(() => {
      accounts.setPassword(account.id, password)
      // Spares the login that made this request; the reset above passes no id and ends them all.
      logins.endOthers(account.id, login.id)
    })
    return accepted(null)
  })

  app.put('/api/v1/auth/password/initialize', { schema: { body: FirstPassword } }, async (request) => {
    const { new_password, new_password_confirm } = request.body
    checkNewPassword(new_password, new_password_confirm)
    const password = await passwords.seal(new_password)
    // Read after sealing, so nothing is awaited between the test for `null` and the write. Of two
    // requests at the same time, the second finds a password and is refused.
    const account = accountOf(loginOf(request))
    if (account.password !== null) throw new Refusal('password_exists')
    accounts.setPassword(account.id, password)
    return accepted({ user: describeUser({ ...account, password }) })
  })
}

/**
 * Bounds the size only; what makes a good address, name or password is decided by the `check…`
 * functions. Being constants, these schemas exist once the module has loaded, so `serveAccounts`
 * must not be called before that.
 */
const Text = Type.String({ maxLength: 2000 })
/**
 * The scenes are handed to `mailCodes.send` as they are and must match the purposes that
 * `requireCode` asks for.
 */
const CodeRequest = Type.Object({
  email: Text,
  scene: Type.Union([Type.Literal('register'), Type.Literal('reset_password')]),
})
const Registration = Type.Object({
  email: Text,
  code: Text,
  username: Type.Optional(Text),
  password: Text,
  password_confirm: Text,
})
const SignIn = Type.Object({ email: Text, password: Text })
const PasswordReset = Type.Object({ email: Text, code: Text, new_password: Text, new_password_confirm: Text })
const Refresh = Type.Object({ refresh_token: Text })
/** The picture itself, as a `data:` address. */
const Picture = Type.String({ maxLength: 100_000 })
/**
 * Every field may be left out, so `{}` is valid and changes nothing.
 */
const ProfileChange = Type.Partial(
  Type.Object({ email: Text, username: Text, full_name: Text, bio: Text, avatar_url: Picture }),
)
const PasswordChange = Type.Object({ old_password: Text, new_password: Text, new_password_confirm: Text })
const FirstPassword = Type.Object({ new_password: Text, new_password_confirm: Text })
