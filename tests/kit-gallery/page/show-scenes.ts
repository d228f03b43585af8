import { createPinia } from 'pinia'
import { type Component, createApp, h, type VNode } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'

/** A screen with what stands behind it. Each has a file in `scenes/` of its page, after which it is named. */
export interface Scene {
  /** In which states it can be seen. The first one is the usual one. */
  readonly states: readonly string[]
  open(state: string): Component
  /** What is pressed one after the other until the state is reached, as selectors. */
  presses?(state: string): readonly string[]
}

/**
 * ?scene=tool-server&state=failed shows that within the frame, without a scene all are listed. ?theme=night shows another
 * theme, ?lang=zh Chinese. Tests go on by `showScene('?scene=…')`, which spares them a new page for each.
 */
export async function showScenes(files: Readonly<Record<string, Scene>>, frame: Component): Promise<void> {
  const scenes = new Map(
    Object.entries(files).map(([file, scene]) => [file.replace(/^.*\/|\.ts$/g, ''), scene] as const),
  )
  const query = new URLSearchParams(location.search)
  const theme = query.get('theme') ?? ''
  useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
  await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
  installKitTexts()
  clientFeedback.configure(true, desktopFeedbackHost)

  let leave = () => {}
  async function showScene(address: string): Promise<void> {
    leave()
    history.replaceState(null, '', new URL(address, document.baseURI))
    const query = new URLSearchParams(location.search)
    const scene = scenes.get(query.get('scene') ?? '')
    const state = query.get('state') ?? scene?.states[0] ?? ''
    const shown = scene?.open(state)
    leave = mount(shown ? () => h(frame, () => h(shown)) : () => listOf(scenes))
    await reachState(scene?.presses?.(state) ?? [])
  }
  Object.assign(window, { showScene })
  await showScene(location.search)
}

/** Answers how to take it away again. */
function mount(page: () => VNode): () => void {
  const history = createWebHistory()
  const router = createRouter({ history, routes: [{ path: '/:path(.*)*', component: { render: page } }] })
  const app = createApp(page).use(createPinia()).use(router)
  app.mount('#app')
  return () => {
    app.unmount()
    history.destroy()
    desktopFeedbackHost.clear()
    delete document.body.dataset['reached']
  }
}

function listOf(scenes: ReadonlyMap<string, Scene>): VNode {
  const links = [...scenes].flatMap(([name, { states }]) => states.map((state) => `?scene=${name}&state=${state}`))
  return h(
    'ul',
    links.map((href) => h('li', h('a', { href }, href))),
  )
}

/** Presses each as soon as it is there, and marks the page when all is done. */
async function reachState(presses: readonly string[]): Promise<void> {
  for (const selector of presses) (await appearing(selector)).click()
  // What comes of the last one is drawn.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  document.body.dataset.reached = ''
}

function appearing(selector: string): Promise<HTMLElement> {
  return new Promise((resolve) => {
    const look = () => {
      const element = document.querySelector<HTMLElement>(selector)
      if (element) resolve(element)
      else requestAnimationFrame(look)
    }
    look()
  })
}
