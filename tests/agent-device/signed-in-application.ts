import { expect, vi } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import type { DeviceRuntimeStatus } from '../../platform/native-device-host/runtime/background-device-runtime.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { signIn } from '../../scripts/talk/sign-in.ts'
import { startApplication } from '../shell/application-window.ts'

/** The whole application with somebody signed in, whose page keeps the events of its streams. */
export async function openApplication(folder: string) {
  let code = ''
  const services = createLocalServices({
    version: '1.0.0',
    apiOrigin: CLOUD_ORIGIN,
    cloudPort: null,
    developmentServerUrl: null,
    notice: (_owner, notice) => void (code = notice.text),
  })
  const { page, call, quit } = await startApplication(folder, services)
  const session = await signIn(services.fetch, CLOUD_ORIGIN, () => code)
  const agent = <Reply = object>(command: string, payload: object = {}) =>
    call<Reply>(`agent_runtime_${command}`, payload)

  return {
    page,
    call,
    agent,
    start: () => agent<DeviceRuntimeStatus>('device_start', session),
    /** Follows the conversation from where it is now, in the document that the page shows. */
    async follow(conversationId: string) {
      await page.evaluate(`globalThis.events ??= []
        __QUILLSTEAD_DESKTOP__.on('agent-runtime-records', ({ payload }) => events.push(payload))`)
      const { latest_cursor: cursor } = await agent<{ latest_cursor: string }>('product_get_conversation', {
        conversationId,
      })
      const subscription = await agent('product_subscribe_records', { conversationId, cursor })
      await agent('product_activate_records_subscription', subscription)
      await vi.waitFor(async () => expect(await page.evaluate('events.at(-1)?.kind')).toBe('connected'))
      return subscription
    },
    kinds: () => page.evaluate('events.map(({ kind }) => kind)'),
    async quit() {
      await quit()
      await services.close()
    },
  }
}

export type Application = Awaited<ReturnType<typeof openApplication>>
