/*
 * Turns the facts about an application's account, a sign-in under way and its installation into
 * words, a tone and flags for display. The words come from the first source that has any: a
 * consent that fell short, then the stage of a running sign-in, then the general status and
 * description. Those last two are chosen by separate chains of checks in which the first match
 * wins, so the order of the checks matters. Nothing is stored between calls.
 */
import { translate } from '../../../shell/text/translate.ts'
import type { ExtensionAuthorizationFlow, ExtensionConnection } from '../service/extension-connection.ts'

export interface ConnectionFacts {
  /**
   * Without it no account is assumed, and the status ends at 'disconnected' unless the flow or a
   * review says otherwise.
   */
  readonly connection?: ExtensionConnection
  /** How the user's sign-in to the outside service is going, or ended. */
  readonly flow?: ExtensionAuthorizationFlow
  readonly installed: boolean
  /**
   * While this is true, the progress of the sign-in is told before the state of an existing
   * account. The stage of a flow gets its own words only then.
   */
  readonly authorizing: boolean
  /** Tools have changed, and the user has not looked at them yet. */
  readonly publicationReviewRequired: boolean
}

/** How an application's connection to an account is, in words for the user. */
export interface ExtensionConnectionStatus {
  /**
   * Never true for an API key, even an optional one, nor while the connection is unknown.
   */
  readonly noAccountRequired: boolean
  /** There is an account, even if it has to be connected again. */
  readonly connected: boolean
  /** With whom. Empty without anybody, as are the notices. */
  readonly account: string
  readonly status: string
  readonly description: string
  readonly tone: 'neutral' | 'pending' | 'success' | 'warning'
  readonly needsToolPolicyReview: boolean
  /** What the outside service itself says about the permissions. */
  readonly providerNotice: string
  readonly expiryNotice: string
  /** Signing in once more would bring what is missing. */
  readonly continueConsent: boolean
}

const TEXTS = 'desktop.skillMarket.extension.connection'
/**
 * With this code a failed flow is told as a review of tools and not as a failure.
 */
const TOOLS_CHANGED = 'application_tool_policy_review_required'
/** Feishu marks so what a company forbids. */
const FORBIDDEN = '[不可申请'

export function describeExtensionConnection(facts: ConnectionFacts): ExtensionConnectionStatus {
  const { connection, flow } = facts
  const consent = flow?.consent
  const account = connection?.connection
  const isApiKey = connection?.method === 'api_key'
  const noAccountRequired = connection !== undefined && !isApiKey && !connection.required
  const connected = account?.status === 'connected' || account?.status === 'reconnect_required'
  // Either source is enough: the application's own review or the way the last sign-in ended.
  const needsToolPolicyReview = facts.publicationReviewRequired || flow?.error_code === TOOLS_CHANGED
  const findings = { noAccountRequired, needsToolPolicyReview }
  // What this finds goes before all other words, even when tools need a review too. That need is
  // still reported in its own flag.
  const grant = grantOf(facts)
  const words = grant?.words ??
    stageWords(facts) ?? {
      status: translate(`${TEXTS}.status.${statusOf(facts, findings)}`),
      description: describe(facts, findings),
    }

  return {
    noAccountRequired,
    connected,
    account: noAccountRequired ? '' : isApiKey ? 'API Key' : connected ? labelOf(account) : '',
    ...words,
    tone: grant || needsToolPolicyReview ? 'warning' : toneOf(facts),
    needsToolPolicyReview,
    providerNotice: consent?.status_message ?? '',
    expiryNotice: consent && !consent.renewable ? translate(`${TEXTS}.notRenewable`) : '',
    continueConsent: grant?.canContinue ?? false,
  }
}

/** The account was connected, but not with all that was asked for. */
function grantOf({ connection, flow }: ConnectionFacts) {
  const consent = flow?.consent
  // An account that has to be reconnected is left to the general status, as there is no use in
  // explaining a consent that no longer works.
  if (!consent || flow.status !== 'connected' || connection?.connection?.status !== 'connected') return undefined
  // The mark is compared without its closing bracket, so more text may follow inside. The same
  // text from another provider means nothing here.
  const isRestricted = connection.provider === 'feishu' && consent.status_message.includes(FORBIDDEN)
  const isPending = consent.review_pending
  const isPartial = consent.missing_scopes.length > 0 || !consent.renewable
  if (!isRestricted && !isPending && !isPartial) return undefined
  // A review under way goes before a ban, and a ban before missing scopes. With all three, the
  // status is 'reviewPending', the description 'restrictedAndPending', and canContinue is false.
  const status = isPending ? 'reviewPending' : isRestricted ? 'restricted' : 'partial'
  const description = isPending && isRestricted ? 'restrictedAndPending' : status
  const words = {
    status: translate(`${TEXTS}.status.${status}`),
    description: translate(`${TEXTS}.description.${description}`),
  }
  // Signing in again is offered only if nothing is under review or forbidden.
  return { words, canContinue: status === 'partial' }
}

function stageWords({ flow, authorizing }: ConnectionFacts) {
  // A flow that has ended may still carry its last stage, which must not be told as progress.
  const stage = authorizing ? flow?.stage : undefined
  // The activation has the words 'activating' in the general chains, which also tell it when
  // authorizing is false.
  if (!stage || stage === 'agent_activation') return undefined
  // Only the description differs for a user. The status is the same for either identity.
  const isForUser = stage === 'application_registration' && flow?.identity === 'user'
  return {
    status: translate(`${TEXTS}.stage.${stage}.status`),
    description: isForUser
      ? translate(`${TEXTS}.stage.application_registration.userDescription`)
      : translate(`${TEXTS}.stage.${stage}.description`),
  }
}

/**
 * Worked out once and handed to both chains, so that status and description agree on these two
 * points.
 */
interface Findings {
  readonly noAccountRequired: boolean
  readonly needsToolPolicyReview: boolean
}

function statusOf({ connection, flow, authorizing }: ConnectionFacts, findings: Findings) {
  const account = connection?.connection?.status
  if (findings.needsToolPolicyReview) return 'toolReview'
  if (findings.noAccountRequired) return 'noAccount'
  // Comes before the check for 'exchanging', because a flow can be in this stage and have that
  // status at once.
  if (flow?.stage === 'agent_activation') return 'activating'
  if (flow?.status === 'exchanging') return 'exchanging'
  if (authorizing) return 'authorizing'
  // An existing account outranks a flow that has ended: if signing in again fails, an account that
  // still works stays 'connected'.
  if (account === 'reconnect_required') return 'reconnect'
  if (account === 'connected') return 'connected'
  if (flow?.status === 'cancelled' || flow?.status === 'expired' || flow?.status === 'failed') return flow.status
  if (connection?.method === 'api_key') return 'noKey'
  // An unknown connection counts as 'disconnected'. 'unavailable' needs one that is known and not
  // configured.
  return connection && !connection.configured ? 'unavailable' : 'disconnected'
}

function describe(facts: ConnectionFacts, { noAccountRequired, needsToolPolicyReview }: Findings): string {
  const { connection, flow, installed, authorizing } = facts
  const say = (key: DescriptionKey) => translate(`${TEXTS}.description.${key}`)
  if (needsToolPolicyReview) return say('toolReview')
  if (noAccountRequired) return say(installed ? 'noAccount' : 'noAccountOnceInstalled')
  // The status takes no notice of the installation, so an application that isn't installed can be
  // 'disconnected' there and 'notInstalled' here.
  if (!installed) return say('notInstalled')
  if (flow?.stage === 'agent_activation') return say('activating')
  if (flow?.status === 'exchanging') return say('exchanging')
  if (authorizing) return say('authorizing')
  // Unlike in statusOf, this comes before the account. If a new sign-in fails while the old
  // account works, the status is 'connected', the description 'failed' and the tone 'warning'.
  if (flow?.status === 'failed' || flow?.status === 'expired') return say(flow.status)
  const account = connection?.connection?.status
  const isApiKey = connection?.method === 'api_key'
  if (account === 'reconnect_required') return say('reconnect')
  if (account === 'connected') {
    if (isApiKey) return say('keySaved')
    const bot = connection?.personal_app
    return bot ? translate(`${TEXTS}.description.personalBot`, { name: bot.bot_name }) : say('connected')
  }
  // Only told when there is no account. Cancelling a new sign-in changes nothing about an existing
  // one.
  if (flow?.status === 'cancelled') return say('cancelled')
  if (isApiKey) return say('noKey')
  return say(connection && !connection.configured ? 'unavailable' : 'disconnected')
}

/**
 * Lists the keys that say accepts, so a misspelled one fails type checking. A new description has
 * to be added here as well as to the texts.
 */
type DescriptionKey =
  | 'toolReview'
  | 'noAccount'
  | 'noAccountOnceInstalled'
  | 'notInstalled'
  | 'activating'
  | 'exchanging'
  | 'authorizing'
  | 'failed'
  | 'expired'
  | 'reconnect'
  | 'keySaved'
  | 'connected'
  | 'cancelled'
  | 'noKey'
  | 'unavailable'
  | 'disconnected'

/**
 * Asked only when neither a consent that fell short nor a review has already set 'warning'. A
 * running sign-in is 'pending' even if the old account must be reconnected, and a cancelled one
 * has no influence.
 */
function toneOf({ connection, flow, authorizing }: ConnectionFacts): ExtensionConnectionStatus['tone'] {
  const account = connection?.connection?.status
  if (authorizing) return 'pending'
  if (account === 'reconnect_required' || flow?.status === 'failed' || flow?.status === 'expired') return 'warning'
  return account === 'connected' ? 'success' : 'neutral'
}

function labelOf(account: ExtensionConnection['connection']): string {
  // Uses || so that an empty label, too, is replaced by the general words.
  return account?.account_label || translate(`${TEXTS}.authorizedAccount`)
}
