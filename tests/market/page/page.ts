import { createPinia } from 'pinia'
import { createApp, h } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import MarketWindow from './MarketWindow.vue'
import { reachState, type Scene } from './scene.ts'

// ?scene=tool-server&state=failed shows that, without a scene all are listed. ?theme=night shows another theme,
// ?lang=zh Chinese.
const scenes = new Map(
  Object.entries(import.meta.glob<Scene>('./scenes/*.ts', { eager: true, import: 'default' })).map(
    ([file, scene]) => [file.replace(/^.*\/|\.ts$/g, ''), scene] as const,
  ),
)
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()
clientFeedback.configure(true, desktopFeedbackHost)

const scene = scenes.get(query.get('scene') ?? '')
const state = query.get('state') ?? scene?.states[0] ?? ''
const shown = scene?.open(state)
const links = [...scenes].flatMap(([name, { states }]) => states.map((state) => `?scene=${name}&state=${state}`))
const page = shown
  ? () => h(MarketWindow, () => h(shown))
  : () =>
      h(
        'ul',
        links.map((href) => h('li', h('a', { href }, href))),
      )
const router = createRouter({ history: createWebHistory(), routes: [{ path: '/:path(.*)*', component: page }] })
createApp(page).use(createPinia()).use(router).mount('#app')
await reachState(scene?.presses?.(state) ?? [])
