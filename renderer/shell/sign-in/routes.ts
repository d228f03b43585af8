import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  { path: 'auth', name: 'auth', component: lazyRoute('auth-page', () => import('./AuthPage.vue')) },
  {
    path: 'setup-password',
    name: 'setup-password',
    component: lazyRoute('password-setup-page', () => import('./PasswordSetupPage.vue')),
    meta: { requiresAuth: true },
  },
]
export default routes
