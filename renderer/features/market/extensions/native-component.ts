import { type MessageKey, translate } from '../../../shell/text/translate.ts'
import { ExtensionMarketError } from '../base/market-error.ts'
import type { ExtensionToolPolicyRow } from '../service/extension-connection.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'

/**
 * The part of an application that works on this device. The account's installation is only half of it: the component
 * has to be here too, exactly as it is published.
 */
export interface NativeComponentRuntime {
  read(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<NativeComponentState>
  /** Goes on where an earlier one stopped. */
  install(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void>
  /** Does nothing where there is no such component: it must not keep the account from uninstalling. */
  remove(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void>
  setToolEnabled?(entry: ExtensionCatalogueEntry, tool: string, enabled: boolean, signal: AbortSignal): Promise<void>
}

export interface NativeComponentState {
  /** The device has what is published, and it works. */
  readonly ready: boolean
  readonly enabled: boolean
  readonly toolCount: number
  readonly tools?: readonly ExtensionToolPolicyRow[]
  readonly canManageTools?: boolean
  /** Only has to be switched on. */
  readonly activationPending?: boolean
}

export const NO_COMPONENT: NativeComponentState = { ready: false, enabled: false, toolCount: 0 }

export const MAX_INSTALLATION_MS = 120_000

export function isOnCurrentRelease({ release, installation }: ExtensionCatalogueEntry): boolean {
  return installation.installed && installation.release_id === release.id
}

export function componentError(key: MessageKey, fallback: string, cause?: unknown): ExtensionMarketError {
  return new ExtensionMarketError(translate(key, undefined, fallback), { cause })
}

export const stillInstalling = () =>
  componentError('desktop.skillMarket.extension.component.installing', '组件仍在安装中，稍后点击完成安装')
