/*
 * Three controllers stand between the page and the runtime, for connecting, ending and moving
 * accounts. Each has its own store of pending requests, which picks the key, hands it to the
 * request and forgets it on success. A store lives in memory with its controller, so retries have
 * to go through the same instance to be known as such. Pausing and resuming use no keys and are
 * just checked against the status.
 */
import type { RemoteAccountItem, RemoteConnectionRuntime, RemoteFormValues } from '../runtime/page-runtime-types.ts'
import { newIdentity } from '../runtime/request-identity.ts'
import type { RemoteAccountAction } from './remote-connection-state.ts'

/**
 * Which changes of accounts are sent, and as what. A request that failed keeps its key, so that the service knows the
 * next try as the same one; whatever the user means anew has a new key.
 */

const REVOKED = 'desktop_user_revoked_remote_channel_account'
const LEAKED = 'desktop_user_reported_remote_channel_credential_compromise'

type Status = RemoteAccountItem['status']
type Account = Pick<RemoteAccountItem, 'accountId' | 'status'>

/** The account's status doesn't allow it. */
export class RemoteAccountTransitionError extends Error {
  override readonly name = 'RemoteAccountTransitionError'
  readonly code = 'REMOTE_CHANNEL_ACCOUNT_TRANSITION_INVALID'
  readonly accountId: string
  readonly action: RemoteAccountAction
  readonly status: Status

  /**
   * Keeps the account's id, the action and the status as fields, so that callers needn't read them
   * out of the message.
   */
  constructor({ accountId, status }: Account, action: RemoteAccountAction) {
    super(`Channel account '${accountId}' cannot ${action} from '${status}'`)
    this.accountId = accountId
    this.action = action
    this.status = status
  }
}

/** Connects accounts. A form that has changed since the last try means another account. */
export class RemoteProviderSetupController {
  readonly #runtime: Pick<RemoteConnectionRuntime, 'setupAccount'>
  readonly #newId: () => string
  /**
   * What is kept here is the id of the new account itself, and the request's key is derived from
   * it. A retry therefore names the same account too.
   */
  readonly #identities = new KeptRequests()

  constructor(
    runtime: Pick<RemoteConnectionRuntime, 'setupAccount'>,
    newId = () => newIdentity('Secure Channel setup request'),
  ) {
    this.#runtime = runtime
    this.#newId = newId
  }

  setup(platformId: string, values: RemoteFormValues, intentVersion: number): Promise<{ accountId: string }> {
    // `intentVersion` stands for the form's contents: the values themselves aren't compared, so
    // the caller has to raise it whenever they change.
    return this.#identities.send(platformId, intentVersion, this.#newId, (accountId) => {
      const idempotencyKey = `desktop-channel-provider-setup-${accountId}`
      return this.#runtime.setupAccount(platformId, values, { accountId, idempotencyKey })
    })
  }
}

type LifecycleRuntime = Pick<
  RemoteConnectionRuntime,
  'pauseAccount' | 'resumeAccount' | 'revokeAccount' | 'markAccountCompromised'
>

export class RemoteAccountLifecycleController {
  readonly #runtime: LifecycleRuntime
  readonly #newId: () => string
  readonly #keys = new KeptRequests()

  constructor(runtime: LifecycleRuntime, newId = () => newIdentity('Secure Channel lifecycle request')) {
    this.#runtime = runtime
    this.#newId = newId
  }

  /**
   * Being async, it turns a status that isn't allowed into a rejection, not an exception at the
   * call.
   */
  async pause(account: Account): Promise<RemoteAccountItem> {
    requireStatus(account, 'pause', 'active')
    return this.#runtime.pauseAccount(account.accountId)
  }

  async resume(account: Account): Promise<RemoteAccountItem> {
    requireStatus(account, 'resume', 'paused')
    return this.#runtime.resumeAccount(account.accountId)
  }

  revoke(account: Account): Promise<RemoteAccountItem> {
    return this.#end(account, 'revoke', (id, key) => this.#runtime.revokeAccount(id, REVOKED, key))
  }

  /** Ends the account too: somebody else may know its secret. */
  markCompromised(account: Account): Promise<RemoteAccountItem> {
    return this.#end(account, 'mark_compromised', (id, key) => this.#runtime.markAccountCompromised(id, LEAKED, key))
  }

  /**
   * Both ways of ending an account share this path. A revoked one is refused, since its status
   * isn't among those allowed.
   */
  async #end(
    account: Account,
    action: 'revoke' | 'mark_compromised',
    send: (accountId: string, key: string) => Promise<RemoteAccountItem>,
  ): Promise<RemoteAccountItem> {
    requireStatus(account, action, 'pending', 'active', 'paused')
    const { accountId } = account
    const makeKey = () => `desktop-channel-${action}-${this.#newId()}`
    // The action is part of the subject, so revoking an account and reporting it never share a
    // key. The version is always 0, so a key lasts until its request succeeds.
    return this.#keys.send(`${action}:${accountId}`, 0, makeKey, (key) => send(accountId, key))
  }
}

/** Moves accounts to this device. */
export class RemotePlacementController {
  readonly #runtime: Pick<RemoteConnectionRuntime, 'takeOverAccount'>
  readonly #newId: () => string
  readonly #keys = new KeptRequests()

  constructor(
    runtime: Pick<RemoteConnectionRuntime, 'takeOverAccount'>,
    newId = () => newIdentity('Secure Channel placement request'),
  ) {
    this.#runtime = runtime
    this.#newId = newId
  }

  /**
   * The revision serves as the version: if the account has moved since the failed try, it is
   * another request and gets another key.
   */
  takeOver(accountId: string, expectedRevision: number): Promise<void> {
    const makeKey = () => `desktop-channel-placement-${this.#newId()}`
    return this.#keys.send(accountId, expectedRevision, makeKey, (key) =>
      this.#runtime.takeOverAccount(accountId, expectedRevision, key),
    )
  }
}

function requireStatus(account: Account, action: RemoteAccountAction, ...allowed: Status[]): void {
  if (!allowed.includes(account.status)) throw new RemoteAccountTransitionError(account, action)
}

/** What requests are known by, until they have succeeded. */
class KeptRequests {
  readonly #kept = new Map<string, { version: number; key: string }>()

  /**
   * Sends under the kept key if subject and version are the same, else under a new one. A
   * rejection passes through to the caller and leaves the entry for the next try.
   */
  async send<Answer>(
    subject: string,
    version: number,
    makeKey: () => string,
    request: (key: string) => Promise<Answer>,
  ): Promise<Answer> {
    const known = this.#kept.get(subject)
    // Just the last version of a subject is kept: versions 1, 2 and 1 again, all failing, make
    // three keys.
    const kept = known?.version === version ? known : { version, key: makeKey() }
    // Stored before the request starts, so a second call with the same version during the wait
    // uses the same key.
    this.#kept.set(subject, kept)
    const answer = await request(kept.key)
    // Compares the entry itself, because a newer version may have replaced it during the wait. If
    // version 1 succeeds while version 2 is under way, the key of version 2 has to stay.
    if (this.#kept.get(subject) === kept) this.#kept.delete(subject)
    return answer
  }
}
