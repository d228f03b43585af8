/*
 * Joins the channel runtime's records with what this device knows of itself, and puts them into
 * the user's language. The snapshot, schemas and accounts pass through the mappers at the bottom,
 * which return changed copies; most other calls are handed straight on. Loading makes do without a
 * device id, while setup, QR login and take-over fail without one. No state is kept here, so
 * `device` is asked again on each call that needs it.
 */
import type { ChannelPlacementHome } from '@quillstead/types/channel-records'
import type { listenDesktopEvent } from '../../../shell/bridge/desktop-bridge.ts'
import { encodeQrCode } from '../../../shell/support/qr-code.ts'
import { hasText, translate, translateValue } from '../../../shell/text/translate.ts'
import type { AgentRuntimeChannelRuntime } from '../runtime/channel-runtime.ts'
import {
  REMOTE_RUNTIME_ISSUES,
  type RemoteAccountItem,
  type RemoteConfigurationField,
  type RemoteConnectionRuntime,
  type RemoteFormValue,
  type RemotePlatformItem,
} from '../runtime/page-runtime-types.ts'
import type { ChannelDeviceFunctions } from './device-functions.ts'

/** What the page asks for, of the channel service and of this device, which is the home of every new account. */
export function createRemoteConnectionRuntime(
  channels: AgentRuntimeChannelRuntime,
  device: Pick<ChannelDeviceFunctions, 'readChannelRuntimeState' | 'requireCurrentDeviceId'>,
  listen: typeof listenDesktopEvent,
): RemoteConnectionRuntime {
  // A failure to get the id isn't caught. Since the callers await this before they call the
  // channel runtime, no account is set up and no QR login started without a home.
  const thisDevice = async (): Promise<ChannelPlacementHome> => ({
    kind: 'device',
    device_id: await device.requireCurrentDeviceId(),
  })

  return {
    async loadSnapshot() {
      // Without waiting, a device that is only starting would count as none.
      await device.requireCurrentDeviceId().catch(() => undefined)
      const snapshot = await channels.loadAgentRuntimeRemoteConnectionSnapshot()
      return { ...snapshot, platforms: snapshot.platforms.map(platformInWords) }
    },
    loadPairings: (platformId) => channels.loadAgentRuntimeRemotePlatformPairings(platformId),
    approvePairing: (platformId, code) => channels.approveAgentRuntimeRemotePlatformPairing(platformId, code),
    revokePairing: (platformId, userId) => channels.revokeAgentRuntimeRemotePlatformPairing(platformId, userId),

    async loadSchema(platformId) {
      const schema = await channels.loadAgentRuntimeRemotePlatformSchema(platformId)
      // The first values are taken from the untranslated fields. That is sound because
      // `fieldInWords` changes labels and help but leaves each option's `value` alone.
      return { ...schema, fields: schema.fields.map(fieldInWords), value: firstValues(schema.fields) }
    },

    async loadAccounts(platformId) {
      // All three are asked at once, and only a failure of the channel service fails the whole. A
      // device that doesn't answer leaves the id undefined and the state `unavailable`, and the
      // accounts are still listed.
      const [accounts, deviceId, state] = await Promise.all([
        channels.loadAgentRuntimeRemotePlatformAccounts(platformId),
        device.requireCurrentDeviceId().catch(() => undefined),
        device.readChannelRuntimeState().catch(() => 'unavailable'),
      ])
      return accounts.map((account) => onThisDevice(account, deviceId, state))
    },

    async setupAccount(platformId, values, identity) {
      return channels.setupAgentRuntimeRemotePlatformAccount(platformId, values, identity, await thisDevice())
    },
    pauseAccount: (accountId) => channels.pauseAgentRuntimeRemoteAccount(accountId),
    resumeAccount: (accountId) => channels.resumeAgentRuntimeRemoteAccount(accountId),
    revokeAccount: (...request) => channels.revokeAgentRuntimeRemoteAccount(...request),
    markAccountCompromised: (...request) => channels.markAgentRuntimeRemoteAccountCompromised(...request),
    // Takes the bare id instead of a whole placement. The revision and the key go on unchanged,
    // and the caller gets no record back, so it has to load the accounts again to see the new
    // home.
    async takeOverAccount(accountId, expectedRevision, key) {
      const deviceId = await device.requireCurrentDeviceId()
      await channels.takeOverAgentRuntimeRemoteAccount(accountId, deviceId, expectedRevision, key)
    },

    async startQrLogin(platformId) {
      return channels.startAgentRuntimeRemotePlatformQrLogin(platformId, await thisDevice())
    },
    pollQrLogin: (platformId, flowId) => channels.pollAgentRuntimeRemotePlatformQrLogin(platformId, flowId),
    encodeQrCode,

    // `listen` only promises its stop function, but the caller gets one at once. If that is called
    // before the listening has begun, the stop waits for the promise, and until then the listener
    // may still be called.
    onChange(listener) {
      const listening = listen('agent-runtime-channels', listener)
      return () => void listening.then((stop) => stop())
    },
  }
}

/** What the user has to choose begins with the first choice. */
function firstValues(fields: RemoteConfigurationField[]): Record<string, RemoteFormValue> {
  // An empty list leaves a field out. A required choice between `Feishu` and others gives
  // `['domain', 'Feishu']`; an optional field, a required text or a choice without options gives
  // nothing, so the form can tell that it is still open.
  return Object.fromEntries(
    fields.flatMap(({ key, kind, required, options }): [string, RemoteFormValue][] => {
      if (!required) return []
      if (kind === 'boolean') return [[key, false]]
      return kind === 'enum' && options[0] ? [[key, options[0].value]] : []
    }),
  )
}

/**
 * Whatever the error said, its message is replaced by one translated text; its other members stay.
 */
function platformInWords(platform: RemotePlatformItem): RemotePlatformItem {
  const { error } = platform
  return error
    ? { ...platform, error: { ...error, message: translate('desktop.remote.placementUnavailable') } }
    : platform
}

/**
 * The service's own label is passed along for keys without a text. Options are looked up in lower
 * case, `Feishu` as `feishu`, but keep their `value` as it came, since that is what the form sends
 * back. Where there is no help text, the field's own help, if any, remains.
 */
function fieldInWords(field: RemoteConfigurationField): RemoteConfigurationField {
  const { key, label, options } = field
  return {
    ...field,
    label: translateValue('desktop.remote.fields', [key, 'label'], undefined, label),
    options: options.map(({ value, label: name }) => ({
      value,
      label: translateValue('desktop.remote.regions', value.toLowerCase(), undefined, name),
    })),
    ...(hasText('desktop.remote.fields', [key, 'help']) && {
      help: translateValue('desktop.remote.fields', [key, 'help']),
    }),
  }
}

/** Adds what only this device knows. Without its id nothing is said about where the account lives. */
function onThisDevice(account: RemoteAccountItem, deviceId: string | undefined, state: string): RemoteAccountItem {
  const { placement, status, credentialBound } = account
  // The first test matters: with no id and no placement, `undefined === undefined` would make the
  // account count as living here.
  const isCurrentRuntime = deviceId !== undefined && placement?.deviceId === deviceId
  // Narrows a free string to the known issues. A state that isn't among them gives undefined and
  // so no trouble.
  const runtimeIssue = REMOTE_RUNTIME_ISSUES.find((issue) => issue === state)
  // Spreading `false` or undefined adds nothing. Without a device id `isCurrentRuntime` is
  // therefore absent, not `false`, and the page treats the two differently. With the state
  // `stopped`, only an active account on this device gets the issue.
  return {
    ...account,
    canResume: credentialBound,
    ...(placement && deviceId && { placement: { ...placement, isCurrentRuntime } }),
    ...(isCurrentRuntime && status === 'active' && runtimeIssue && { runtimeIssue }),
  }
}
