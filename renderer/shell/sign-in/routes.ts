import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../state/route-load-failure.ts'
import AuthPage from './AuthPage.vue'

const routes: RouteRecordRaw[] = [
  {
    path: 'auth',
    component: AuthPage,
    meta: { titleKey: 'desktop.vnext.routes.auth', telemetryScreen: 'auth' },
  },
  {
    path: 'setup-password',
    component: lazyRoute('password-setup-page', () => import('./PasswordSetupPage.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.passwordSetup',
      access: 'authenticated',
      telemetryScreen: 'password_setup',
    },
  },
]
export default routes
