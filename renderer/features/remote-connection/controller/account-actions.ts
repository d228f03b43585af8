/*
 * Carries out what the user decides about accounts and pairings on the remote page. An action
 * first checks whether it makes sense now, asks for confirmation if it is dangerous, marks itself
 * as busy in the page's state, sends the request, and then reports and reloads. Because the page
 * may change during any wait, each action remembers the page's generation at its start and goes
 * quiet once that is no longer active. The request itself isn't called back then; just its
 * notices, reloads and marks are dropped.
 */
import type { RemoteAccountItem, RemotePairingItem } from '../runtime/page-runtime-types.ts'
import { RemoteAccountLifecycleController, RemotePlacementController } from './account-rules.ts'
import { failureText, type PageServices } from './page-services.ts'
import type { RemoteAccountAction } from './remote-connection-state.ts'

export interface AccountReloads {
  loadAll(): Promise<void>
  loadAccounts(): Promise<void>
  refresh(): Promise<void>
}

/** What the user does with accounts, and with people who wait to be let in. */
export class AccountActions {
  readonly #services: PageServices
  readonly #reloads: AccountReloads
  readonly #lifecycle: RemoteAccountLifecycleController
  readonly #placements: RemotePlacementController

  constructor(services: PageServices, reloads: AccountReloads) {
    this.#services = services
    this.#reloads = reloads
    this.#lifecycle = new RemoteAccountLifecycleController(services.runtime)
    this.#placements = new RemotePlacementController(services.runtime)
  }

  async pause(account: RemoteAccountItem): Promise<void> {
    // Other statuses are passed over silently here. The lifecycle controller would throw for them.
    if (account.status === 'active') await this.#change(account, 'pause', () => this.#lifecycle.pause(account))
  }

  async resume(account: RemoteAccountItem): Promise<void> {
    if (account.status === 'paused') await this.#change(account, 'resume', () => this.#lifecycle.resume(account))
  }

  async revoke(account: RemoteAccountItem): Promise<void> {
    const { client } = this.#services
    // The request goes out after the dialog, and `#change` takes the generation anew then.
    // `#confirm` has made sure that it hasn't changed since the question.
    const isMeant = await this.#confirm(account, (name) => ({
      title: client.translate('desktop.remote.revokeAccountTitle'),
      description: client.translate('desktop.remote.revokeAccountDescription', { account: name }),
      okText: client.translate('desktop.remote.revokeAccount'),
    }))
    if (isMeant) await this.#change(account, 'revoke', () => this.#lifecycle.revoke(account))
  }

  /** The user types the account's name first. */
  async markCompromised(account: RemoteAccountItem): Promise<void> {
    const { client } = this.#services
    const isMeant = await this.#confirm(account, (name) => ({
      title: client.translate('desktop.remote.compromiseAccountTitle'),
      description: client.translate('desktop.remote.compromiseAccountDescription', { account: name }),
      okText: client.translate('desktop.remote.markCompromised'),
      kind: 'typed-confirm',
      confirmationLabel: client.translate('desktop.remote.compromiseConfirmationLabel', { account: name }),
      confirmationText: name,
    }))
    if (isMeant) await this.#change(account, 'mark_compromised', () => this.#lifecycle.markCompromised(account))
  }

  async takeOver(account: RemoteAccountItem): Promise<void> {
    const { page, client } = this.#services
    // Read before the dialog opens, so that everything after it is measured against the page the
    // user acted on.
    const { generation } = page
    const { placement, accountId } = account
    const { placementActionAccountId, placementAvailable } = page.current
    // There is one mark for the whole page, not one for each account: while any account is being
    // taken over, no other can be.
    if (!placement || placementActionAccountId || !placementAvailable) return
    const isMeant = await this.#confirm(account, (name) => ({
      title: client.translate('desktop.remote.takeOverTitle'),
      description: client.translate('desktop.remote.takeOverDescription', { account: name }),
      okText: client.translate('desktop.remote.takeOver'),
    }))
    if (!isMeant) return
    page.patch({ placementActionAccountId: accountId })
    try {
      // Sends the revision that was known before the question was asked, not one loaded meanwhile.
      await this.#placements.takeOver(accountId, placement.revision)
      if (!page.isActive(generation)) return
      client.notify('success', client.translate('desktop.remote.takeOverRequested'))
      await this.#reload(generation)
    } catch (error) {
      if (!page.isActive(generation)) return
      client.notify('error', failureText(this.#services, error, 'desktop.remote.takeOverFailed'))
    } finally {
      // Runs after success and failure alike. On a page that has moved on, the mark may belong to
      // a newer action and is left alone.
      if (page.isActive(generation)) page.patch({ placementActionAccountId: '' })
    }
  }

  approvePairing(code: string): Promise<void> {
    return this.#changePairing(code, 'approve')
  }

  async ignorePairing({ can_ignore, user_id }: RemotePairingItem): Promise<void> {
    if (can_ignore) await this.#changePairing(user_id, 'ignore')
  }

  /** Whether the user means it, and the page still shows what they were asked about. */
  async #confirm(account: RemoteAccountItem, question: (name: string) => Question): Promise<boolean> {
    // Builds the question from the name to show, and adds the danger look itself. A revoked
    // account is answered with false without asking.
    const { page, client } = this.#services
    const { generation } = page
    if (!page.isActive() || account.status === 'revoked') return false
    // What the user types is compared without blanks around it.
    const name = account.label.trim() || account.accountId
    const isConfirmed = await client.confirm({ ...question(name), variant: 'danger' })
    return isConfirmed && page.isActive(generation)
  }

  /** One thing at a time for each account. */
  async #change(account: RemoteAccountItem, action: RemoteAccountAction, send: () => Promise<unknown>): Promise<void> {
    const { page, client } = this.#services
    const { generation } = page
    const { accountId } = account
    // A second action for the same account is dropped without a word while the first one runs.
    // Other accounts aren't held up.
    if (!page.isActive() || page.current.accountActionById[accountId]) return
    page.patch({ accountActionById: { ...page.current.accountActionById, [accountId]: action } })
    try {
      await send()
      if (!page.isActive(generation)) return
      client.notify('success', client.translate(`desktop.remote.accountActionSuccess.${action}`))
      await this.#reload(generation)
    } catch (error) {
      if (!page.isActive(generation)) return
      client.notify('error', failureText(this.#services, error, 'desktop.remote.accountActionFailed'))
      // A failure may mean that the account has another status than the one shown, so the accounts
      // are read again.
      await this.#reloads.loadAccounts()
    } finally {
      if (page.isActive(generation)) {
        // Starts from the current marks, not from those at the beginning, so that actions begun
        // meanwhile stay marked: { a: 'pause', b: 'resume' } becomes { b: 'resume' } when a is
        // done.
        const { [accountId]: _, ...others } = page.current.accountActionById
        page.patch({ accountActionById: others })
      }
    }
  }

  /**
   * One after the other. If the page moves on during the first load, the second is left out.
   */
  async #reload(generation: number): Promise<void> {
    await this.#reloads.loadAll()
    if (this.#services.page.isActive(generation)) await this.#reloads.loadAccounts()
  }

  /**
   * `value` is a pairing code when approving and a user's id when ignoring. Nothing is sent
   * without a selected platform or with an empty value.
   */
  async #changePairing(value: string, change: 'approve' | 'ignore'): Promise<void> {
    const { page, client, runtime } = this.#services
    const { selectedPlatform: platform, generation } = page
    if (!page.isActive() || !platform || !value) return
    // Each kind of change has a mark of its own, and an empty text clears it.
    const mark = (text: string) => page.patch(change === 'approve' ? { approvingCode: text } : { ignoringUserId: text })
    mark(value)
    try {
      // Ignoring somebody is sent as revoking their pairing.
      await (change === 'approve'
        ? runtime.approvePairing(platform.id, value)
        : runtime.revokePairing(platform.id, value))
      if (!page.isActive(generation)) return
      client.notify('success', client.translate(`desktop.remote.${change}Success`))
      await this.#reloads.refresh()
    } catch (error) {
      if (!page.isActive(generation)) return
      client.notify('error', failureText(this.#services, error, `desktop.remote.${change}Failed`))
    } finally {
      if (page.isActive(generation)) mark('')
    }
  }
}

type Question = Parameters<PageServices['client']['confirm']>[0]
