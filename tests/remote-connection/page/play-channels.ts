/*
 * Plays the desktop shell and the channel service inside the page, by putting a bridge on window
 * and replacing window.fetch. Both look at shownState when they are called, so a changed state
 * shows in the next answer without a reload.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import { ref } from 'vue'
import { account, qrFlow } from '../../../renderer/features/remote-connection/records/channel-records.fixture.ts'
import { sampleCatalog } from './sample-channels.ts'

const DEVICE_ID = 'device-1'

/** A name of sample-channels.ts, "loading" or "failing". */
export const shownState = ref('')

/** Gives the page a shell whose device runs. */
export function playDevice(): void {
  const status = () => {
    // Only the connector fails in this state; the device itself still reports that it is ready.
    const channelRuntimeState = shownState.value === 'stopped' ? 'connector_failed' : 'ready'
    return { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'sample', channelRuntimeState } }
  }
  const answers: Partial<Record<string, () => unknown>> = {
    agent_runtime_device_start: status,
    agent_runtime_device_status: status,
    agent_runtime_product_readiness: () => ({ ready: true, identity: { deviceId: DEVICE_ID } }),
  }
  const bridge: Partial<DesktopBridge> = {
    // A command without an entry above is answered with null.
    invokeResult: async (command) => answers[command]?.() ?? null,
    on: () => () => {},
  }
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: bridge })
}

/** Answers as the channel service. Codes wait to be scanned, and a new account is refused. */
export function playService(isChinese: boolean): void {
  const answer = (data: unknown) => Response.json({ status: 200, success: true, data })
  const refuse = (status: number, message: string) =>
    Response.json({ status, success: false, message, detail: { code: 'refused', message } }, { status })
  window.fetch = async (input) => {
    const state = shownState.value
    const { pathname } = new URL(input instanceof Request ? input.url : input, location.href)
    if (!pathname.startsWith('/api/v1/channels')) return answer({})
    // This promise never settles, which keeps the page loading. Like the failing state, it comes
    // before the paths are told apart and so holds for every channel route.
    if (state === 'loading') return new Promise(() => {})
    if (state === 'failing')
      return refuse(400, isChinese ? '暂时无法读取渠道。' : 'The channels can’t be read right now.')
    // Tested before the accounts below, so a setup is refused even if its path also contains
    // /accounts/.
    if (pathname.endsWith(':setup')) {
      return refuse(
        400,
        isChinese ? '飞书不接受该应用的 ID 和密钥。' : 'Feishu doesn’t accept the app’s ID and secret.',
      )
    }
    // The code runs out 600,000 ms, or ten minutes, after each request.
    if (pathname.includes('/qr-flows'))
      return answer(qrFlow({ expires_at: Date.now() + 600_000, interval_seconds: 60 }))
    if (pathname.includes('/accounts/')) return answer(account())
    return answer(sampleCatalog(state, isChinese))
  }
}
