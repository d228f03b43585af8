import { translate } from '../text/translate.ts'
import type { AuthFlowController } from './auth-flow-controller.ts'

/** What the form shows of a flow. */
export type AuthFlowView =
  | { kind: 'start' }
  | { kind: 'code'; email: string; notice: string | undefined }
  /** Nothing to enter: what is going on, and what the user can do about it besides going back. */
  | { kind: 'message'; text: string; next?: { label: string; go(): Promise<void> } }

export function describeFlow(controller: AuthFlowController): AuthFlowView {
  const { flow, method, email, error, linkPending, verify, refresh, reopenGoogle, startAgain } = controller
  const hasFailed = error.value !== ''
  const message = (text: string, label?: string, go: () => Promise<void> = refresh): AuthFlowView => ({
    kind: 'message',
    text,
    ...(label && { next: { label, go } }),
  })

  if (!method.value) return { kind: 'start' }
  if (linkPending.value) {
    return message(translate('authFlow.linkHint'), translate('authFlow.linkConfirm'), () => verify())
  }
  const codeIsOver = () =>
    message(translate('authFlow.codeOver', { email: email.value }), translate('authFlow.newCode'), startAgain)
  const { status, continuation, notice, auth_url: googlePage } = flow.value ?? {}
  if (status === 'pending' && method.value === 'email') return { kind: 'code', email: email.value, notice }
  if (status === 'verified' && continuation === 'originating_client') {
    return message(translate('authFlow.returnToOriginatingClient'))
  }
  if (email.value && (status === 'failed' || status === 'expired')) return codeIsOver()
  if (status === 'failed') return message(translate('authFlow.failed'))
  if (status === 'expired' || status === 'cancelled' || status === 'completed') {
    return message(translate('authFlow.expired'))
  }
  if (hasFailed) return message('', translate('authFlow.retry'))
  if (status === 'pending') {
    const text = translate('authFlow.waitingGoogle')
    return googlePage ? message(text, translate('authFlow.reopenGoogle'), reopenGoogle) : message(text)
  }
  return message(status ? translate('authFlow.receiving') : translate('authFlow.checking'))
}
