import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { createPinia } from 'pinia'
import { type App, createApp } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import type { ModelConnectionPort } from '../../../renderer/model-connections/model-connection-port.ts'
import { installDesktopClientPorts } from '../../../renderer/shell/bridge/desktop-client-ports.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { configureSettingsNavigation } from '../../../renderer/shell/state/settings-navigation.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { manyRows, settingsRows } from './samples.ts'
import SettingsInUse from './SettingsInUse.vue'

const NEVER = new Promise<never>(() => {})

/** What ?rows=… says of the providers. */
const ROWS: Partial<Record<string, () => ModelProviderRow[] | Promise<never>>> = {
  none: () => [],
  never: () => NEVER,
  failed: () => Promise.reject(new Error('The device is starting')),
  many: () => manyRows(20, 400),
}

/** The settings of the application over a shell and a cloud service that are played. */
export function playSettings(query: URLSearchParams): App {
  const rows = ROWS[query.get('rows') ?? ''] ?? settingsRows
  const port: Partial<ModelConnectionPort> = {
    list: async () => rows(),
    get: async () => null,
    // Whoever asks a provider waits for its answer.
    validate: () => NEVER,
    upsert: () => NEVER,
  }
  // Only the desktop client takes ports, and its requests to this computer go through the shell.
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: {} })
  installDesktopClientPorts({ connections: port as ModelConnectionPort })
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: undefined })
  window.fetch = async () => Response.json({ status: 200, data: { models: [] } })

  installKitTexts()
  clientFeedback.configure(true, desktopFeedbackHost)
  const router = createRouter({
    history: createWebHistory(),
    routes: [{ path: '/:path(.*)*', component: SettingsInUse }],
  })
  configureSettingsNavigation(router)
  return createApp(SettingsInUse).use(createPinia()).use(router)
}
