/*
 * Mounts one of two views for the gallery, chosen by the address: the growth page over sample
 * data, or the place where a conversation begins over a played shell. Theme, language and texts
 * are set before either is mounted.
 */
import { createPinia } from 'pinia'
import { createApp, h } from 'vue'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import { playShell } from './device-behind.ts'
import GrowthInUse from './GrowthInUse.vue'
import LandingInUse from './LandingInUse.vue'
import { sampleGrowth } from './sample-growth.ts'

// ?state=fresh, dreaming or failing shows how that looks. ?theme=night shows another theme, ?lang=zh Chinese.
// ?at=landing shows where a conversation begins, with the device that whoever opens it puts behind it.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
// A theme that is missing or unknown becomes paper.
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()

if (query.get('at') === 'landing') {
  playShell()
  // The store is used below outside any component, which works only once the app has installed
  // Pinia. The user is signed in before mounting, so the first render already has them.
  const landing = createApp(LandingInUse).use(createPinia())
  const user = { id: 'mara', email: 'mara@lindqvist.example', full_name: 'Mara Lindqvist', username: 'mara' }
  useAuthStore().setAuth('token', { ...user, has_password: true }, 'refresh', 'session')
  landing.mount('#app')
} else {
  const port = sampleGrowth(query.get('state') ?? '')
  createApp({ render: () => h(GrowthInUse, { port }) }).mount('#app')
}
