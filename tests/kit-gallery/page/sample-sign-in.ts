import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'

const LOGIN = '6f1e7c52-3b0a-4d8e-9c41-2a7d5e8f0b13'

/** Signs a sample person in, who takes part in no shared project. Needs the page's store. */
export function signInSample(isChinese = false) {
  const user = isChinese
    ? { id: 'lin', full_name: '林晚', email: 'linwan@example.com' }
    : { id: 'mara', full_name: 'Mara Lindqvist', email: 'mara@lindqvist.example' }
  const others = window.fetch
  window.fetch = async (input, init) => {
    const { pathname } = new URL(input instanceof Request ? input.url : input, location.href)
    if (pathname.startsWith('/api/v1/hosted-projects')) return Response.json({ data: { items: [], next_after: null } })
    return others(input, init)
  }
  useAuthStore().setAuth('token', user, 'refresh', LOGIN)
}
