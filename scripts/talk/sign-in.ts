import { randomUUID } from 'node:crypto'
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'

/** Signs in as a page does, with a code; an account is made on the way. */
export async function signIn(
  fetchImpl: typeof fetch,
  apiOrigin: string,
  lastCode: () => string,
): Promise<DesktopAgentRuntimeSession> {
  const flow = randomUUID()
  const headers = { 'content-type': 'application/json', 'x-auth-flow-secret': randomUUID() }

  async function step(name: string, body: object = {}): Promise<SignedIn> {
    const url = new URL(`/api/v1/auth/flows${name}`, apiOrigin)
    const response = await fetchImpl(url, { method: 'POST', headers, body: JSON.stringify(body) })
    if (!response.ok) throw new Error(`Signing in failed: ${await response.text()}`)
    return (await response.json()) as SignedIn
  }

  await step('', { flow_id: flow, method: 'email', email: 'talk@example.com' })
  await step(`/${flow}/verify`, { code: lastCode() })
  await step(`/${flow}/registration`)
  const { data } = await step(`/${flow}/claim`)
  return {
    schemaVersion: 'quillstead.desktop.agent-runtime-session.v1',
    apiOrigin,
    accessToken: data.token.access_token,
    refreshToken: data.token.refresh_token,
  }
}

interface SignedIn {
  data: { token: { access_token: string; refresh_token: string } }
}
