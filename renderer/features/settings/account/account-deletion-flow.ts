/** What the service answers when it has accepted the deletion of an account. */
export interface ErasureReceipt {
  readonly request_id: string
  readonly status: 'queued'
  /** How long it takes, in words. */
  readonly eta: string
}

export interface AccountDeletionOutcome {
  receipt: ErasureReceipt
  signedOut: boolean
}

export interface AccountDeletionFlow {
  /** Asks the service once, however often it is called. */
  request(): Promise<AccountDeletionOutcome>
}

export interface AccountDeletionOperations {
  /** Whether the account for which the flow was made is still the one that is signed in, and verified. */
  isCurrent(): boolean
  /** Answers an unchecked receipt. */
  request(): Promise<unknown>
  /** What it does changes nothing about the outcome. */
  accepted?(receipt: ErasureReceipt): unknown
  /** False: it did not happen. */
  signOut(): Promise<boolean>
}

export function createAccountDeletionFlow(operations: AccountDeletionOperations): AccountDeletionFlow {
  let outcome: Promise<AccountDeletionOutcome> | undefined
  return { request: () => (outcome ??= deleteAccount(operations)) }
}

export function parseErasureReceipt(value: unknown): ErasureReceipt {
  const { request_id, status, eta } = Object(value) as Record<string, unknown>
  const isReceipt =
    !Array.isArray(value) &&
    typeof request_id === 'string' &&
    REQUEST_ID.test(request_id) &&
    request_id !== NO_REQUEST &&
    status === 'queued' &&
    isPlainWording(eta)
  if (!isReceipt) throw new Error('Invalid erasure receipt')
  return Object.freeze({ request_id, status, eta })
}

const REQUEST_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
const NO_REQUEST = '00000000-0000-0000-0000-000000000000'
const MAX_ETA_LENGTH = 128

async function deleteAccount(operations: AccountDeletionOperations): Promise<AccountDeletionOutcome> {
  const { isCurrent, request, accepted, signOut } = operations
  if (!isCurrent()) throw new Error('Account changed')
  const receipt = parseErasureReceipt(await request())
  if (!isCurrent()) return { receipt, signedOut: false }
  try {
    await accepted?.(receipt)
  } catch {
    // The deletion is under way all the same.
  }
  const signedOut = await signOut().catch(() => false)
  return { receipt, signedOut }
}

function isPlainWording(text: unknown): text is string {
  if (typeof text !== 'string' || !text.trim() || text.length > MAX_ETA_LENGTH) return false
  return text.isWellFormed() && !/\p{Cc}/u.test(text)
}
