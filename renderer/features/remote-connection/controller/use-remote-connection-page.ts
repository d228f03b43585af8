import { computed, onBeforeUnmount, onMounted, reactive, shallowReactive, toRefs, watch } from 'vue'
import type { RemoteAccountItem, RemotePlatformItem, RemotePlatformStatus } from '../runtime/page-runtime-types.ts'
import { hasAccountInventory, hasPairingInventory } from './channel-reads.ts'
import { WALL_CLOCK } from './page-services.ts'
import { isOpen } from './qr-login.ts'
import { RemoteConnectionController } from './remote-connection-controller.ts'
import type {
  PlatformTone,
  RemoteConnectionPageModel,
  RemoteConnectionPageProps,
} from './remote-connection-page-model.ts'
import { formText } from './setup-form.ts'

/** The page for its components. It ends with the component that calls this, and looks only while it is seen. */
export function useRemoteConnectionPage(props: RemoteConnectionPageProps): RemoteConnectionPageModel {
  const { runtime, owner, client, initialProviderId } = props
  const { translate } = client
  const controller = new RemoteConnectionController({ runtime, owner, client, initialProviderId, clock: WALL_CLOCK })
  const { form, qrLogin, accounts } = controller
  const state = shallowReactive({ ...controller.state })
  const unsubscribe = controller.subscribe((next) => void Object.assign(state, next))

  const refresh = () => document.hidden || void controller.refreshObservations()
  const noteVisibility = () => controller.setVisible(!document.hidden)
  onMounted(() => {
    noteVisibility()
    window.addEventListener('focus', refresh)
    document.addEventListener('visibilitychange', noteVisibility)
    void controller.loadAll()
  })
  onBeforeUnmount(() => {
    window.removeEventListener('focus', refresh)
    document.removeEventListener('visibilitychange', noteVisibility)
    unsubscribe()
    controller.dispose()
  })
  watch(
    () => props.initialProviderId,
    (id) => id && void controller.selectPlatform(id),
  )

  const selectedPlatform = computed(() => state.platforms.find(({ id }) => id === state.selectedPlatformId))
  const qrPending = computed(() => isOpen(state.qrFlow))

  function platformStatus({ id, status }: RemotePlatformItem): RemotePlatformStatus {
    const hasIssue = id === state.selectedPlatformId && state.accounts.some(({ runtimeIssue }) => runtimeIssue)
    return hasIssue ? 'degraded' : status
  }

  const page = reactive({
    ...toRefs(state),
    selectedPlatform,
    showGatewayProcess: computed(() => state.loading && state.platforms.length === 0),
    gatewayProcessTitle: computed(() => translate(GATEWAY_TITLES.get(state.gatewayState) ?? SYNCING)),
    selectedAdapterSetupAvailable: computed(() => selectedPlatform.value?.setupAvailable === true),
    showAccountInventory: computed(() => hasAccountInventory(selectedPlatform.value)),
    showPairingInventory: computed(() => hasPairingInventory(selectedPlatform.value)),

    qrPending,
    qrStatusText: computed(() => translate(QR_TEXTS[state.qrFlow?.status ?? 'pending'])),
    qrAuthorizationUrl: computed(() => (qrPending.value ? safeAddress(state.qrFlow?.qrUrl) : '')),
    canCancelQr: runtime.cancelQrLogin !== undefined,
    qrDomains: runtime.qrDomains ?? [],
    canMarkCompromised: runtime.accountActions?.markCompromised !== false,
    canTakeOver: runtime.accountActions?.takeOver !== false,

    platformStatus,
    platformStatusText: (platform: RemotePlatformItem) =>
      translate(`desktop.remote.platformStatus.${platformStatus(platform)}`),
    platformTone: (status: RemotePlatformStatus) => TONES[status],
    accountStatusText: (status: RemoteAccountItem['status']) => translate(ACCOUNT_TEXTS[status]),
    accountPlacementText({ placement }: RemoteAccountItem) {
      if (!placement) return translate('desktop.remote.placementUnknown')
      const { home, connectionState, revision } = placement
      return translate('desktop.remote.placementMeta', {
        home: translate(home === 'cloud' ? 'desktop.remote.cloudRuntime' : 'desktop.remote.deviceRuntime'),
        state: connectionState,
        revision,
      })
    },
    accountAction: (accountId: string) => state.accountActionById[accountId] ?? '',
    formTextValue: (key: string) => formText(state.formDraft[key]),
    formBooleanValue: (key: string) => Boolean(state.formDraft[key]),

    loadAll: () => controller.loadAll(),
    selectPlatform: (id: string) => controller.selectPlatform(id),
    refreshPairings: () => controller.refreshObservations(),
    setFieldValue: form.setValue.bind(form),
    saveConfig: form.save.bind(form),
    setQrDomain: qrLogin.setDomain.bind(qrLogin),
    startQrLogin: qrLogin.start.bind(qrLogin),
    pollQrLogin: qrLogin.poll.bind(qrLogin),
    cancelQrLogin: qrLogin.cancel.bind(qrLogin),
    approvePairing: accounts.approvePairing.bind(accounts),
    ignorePairing: accounts.ignorePairing.bind(accounts),
    takeOverAccount: accounts.takeOver.bind(accounts),
    pauseAccount: accounts.pause.bind(accounts),
    resumeAccount: accounts.resume.bind(accounts),
    revokeAccount: accounts.revoke.bind(accounts),
    markAccountCompromised: accounts.markCompromised.bind(accounts),
  })
  return page
}

const SYNCING = 'desktop.remote.syncingChannels'

const GATEWAY_TITLES = new Map<string, 'desktop.remote.gatewayStarting' | 'desktop.remote.gatewayInterrupted'>([
  ['starting', 'desktop.remote.gatewayStarting'],
  ['startup_failed', 'desktop.remote.gatewayInterrupted'],
])

const QR_TEXTS = {
  pending: 'desktop.remote.qrInstruction',
  scanned: 'desktop.remote.qrScanned',
  confirmed: 'desktop.remote.qrConfirmed',
  expired: 'desktop.remote.qrExpired',
  failed: 'desktop.remote.qrFailed',
  cancelled: 'channels.qrCancelled',
} as const

const ACCOUNT_TEXTS = {
  pending: 'desktop.remote.accountStatusPending',
  active: 'desktop.remote.accountStatusActive',
  paused: 'desktop.remote.accountStatusPaused',
  revoked: 'desktop.remote.accountStatusRevoked',
} as const

const TONES: Record<RemotePlatformStatus, PlatformTone> = {
  connected: 'success',
  configured: 'configured',
  connecting: 'configured',
  not_released: 'warning',
  degraded: 'warning',
  disabled: 'warning',
  error: 'danger',
  not_configured: 'neutral',
}

/** An https address that names nobody. */
function safeAddress(text = ''): string {
  const url = URL.parse(text)
  return url?.protocol === 'https:' && !url.username && !url.password ? url.href : ''
}
