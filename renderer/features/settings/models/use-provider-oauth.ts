/*
 * Runs a provider's sign-in from the first request to its end, with one dialog ref as the shared
 * state. start obtains an operation and opens its page, and for a device code a timer then calls
 * poll until the sign-in is approved, fails or is closed. Every request may outlast its dialog, so
 * results are applied only after isOpenFor has confirmed that the same provider object is still
 * shown.
 */
import type { ModelOAuthOperation } from '@quillstead/types/desktop-commands/model-connections'
import { onScopeDispose, shallowRef } from 'vue'
import { modelConnectionService as service } from '../../../model-connections/model-connection-service.ts'
import type { ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import { openExternalLink } from '../../../shell/support/external-link.ts'
import { attempt, notify, type ProviderOperations } from './provider-operations.ts'

/** The sign-in at a provider for which a dialog is open. */
export interface ProviderOAuth {
  provider: ModelProviderDescriptor
  /** Absent until the provider has answered. */
  operation?: ModelOAuthOperation
}

/**
 * Milliseconds between polls. A tick that meets a busy operation is skipped, so the real gap can
 * be 4000 or more.
 */
const POLL_MS = 2000
/** Nothing follows after them. */
export const FAILED_STATUSES = ['error', 'denied', 'expired', 'cancelled']

/** Lets the user sign in at a provider in place of entering a key. */
export function useProviderOAuth({ busy, run }: ProviderOperations) {
  const dialog = shallowRef<ProviderOAuth | null>(null)
  let pollTimer: ReturnType<typeof setInterval> | undefined
  const stopPolling = () => clearInterval(pollTimer)
  onScopeDispose(stopPolling)

  /** Whether the dialog is still open for that sign-in. */
  const isOpenFor = (provider: ModelProviderDescriptor) => dialog.value?.provider === provider

  async function start(provider: ModelProviderDescriptor) {
    dialog.value = { provider }
    const failure = await run(provider.connectionId, 'Failed to start provider OAuth', async () => {
      const operation = await service.startOAuth(provider)
      // Closed while the provider was answering: close had no operation to cancel yet, so the late
      // one is cancelled here.
      if (!isOpenFor(provider)) return cancel(provider, operation)
      dialog.value = { provider, operation }
      const { auth_url: page, verification_url: verificationPage, flow } = operation.oauth
      const link = page || verificationPage
      if (link) await openExternalLink(link)
      // Opening the link takes time as well, so the dialog is checked again. Without that, a timer
      // could start after close had already stopped polling.
      if (flow !== 'device_code' || !isOpenFor(provider)) return
      stopPolling()
      pollTimer = setInterval(poll, POLL_MS)
    })
    // If only opening the link failed, the operation is already in the dialog and close cancels it
    // too.
    if (failure && isOpenFor(provider)) await close()
  }

  async function poll() {
    const { provider, operation } = dialog.value ?? {}
    if (!provider || !operation || busy.value.length > 0) return
    const failure = await run(provider.connectionId, 'Failed to poll provider OAuth', async () => {
      const answer = await service.pollOAuth(operation, provider.providerId)
      if (!isOpenFor(provider)) return
      const { status } = answer.oauth
      // Approval alone doesn't finish the sign-in; the answer must also carry the connection.
      if (status === 'approved' && answer.connection) return finish()
      // An answer needn't repeat what is known of the session.
      dialog.value = {
        provider,
        operation: { ...operation, ...answer, oauth: { ...operation.oauth, ...answer.oauth } },
      }
      // The dialog stays open on a failed status, so that it can show it; only the timer ends.
      if (FAILED_STATUSES.includes(status)) stopPolling()
    })
    if (failure) stopPolling()
  }

  async function submit(code: string) {
    const { provider, operation } = dialog.value ?? {}
    if (!provider || !operation) return
    await run(provider.connectionId, 'Failed to submit the provider OAuth code', () =>
      service.submitOAuth(operation, provider.providerId, code),
    )
    // Asks at once for the outcome. Flows other than device_code have no timer, so nothing else in
    // this composable would fetch it.
    await poll()
  }

  async function importExternal() {
    const { provider, operation } = dialog.value ?? {}
    if (!provider || !operation) return
    await run(provider.connectionId, 'Failed to import provider OAuth credentials', async () => {
      await service.importExternalOAuth(operation, provider.providerId)
      if (isOpenFor(provider)) finish()
    })
  }

  function finish() {
    stopPolling()
    dialog.value = null
    notify('success', 'desktop.settings.models.oauth.connected')
  }

  async function close() {
    // Both are read before the dialog is emptied, as cancel still needs them. Emptying it before
    // the request lets the dialog vanish at once, and makes answers still under way fail
    // isOpenFor.
    const { provider, operation } = dialog.value ?? {}
    stopPolling()
    dialog.value = null
    if (provider && operation && operation.oauth.status !== 'approved') await cancel(provider, operation)
  }

  async function cancel(provider: ModelProviderDescriptor, operation: ModelOAuthOperation) {
    await attempt(
      'Failed to cancel provider OAuth',
      () => service.cancelOAuth(operation, provider.providerId),
      () => notify('warning', 'desktop.settings.models.feedback.oauthCancelFailed'),
    )
  }

  return { dialog, start, poll, submit, importExternal, close }
}
