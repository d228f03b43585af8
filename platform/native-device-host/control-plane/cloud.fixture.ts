import type { TestService } from '@quillstead/cloud/service.fixture'
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'

export const API_ORIGIN = 'http://127.0.0.1:8011'

/** Asks the service without a socket between. */
export function fetchFrom({ app }: TestService): typeof fetch {
  return async (input, init = {}) => {
    const response = await app.inject({
      method: init.method as 'POST',
      url: new URL(input as URL).pathname,
      headers: { ...(init.headers as Record<string, string>), host: '127.0.0.1' },
      payload: init.body as string | undefined,
    })
    return new Response(response.body, { status: response.statusCode })
  }
}

export function sessionOf(accessToken: string, refreshToken = ''): DesktopAgentRuntimeSession {
  const schemaVersion = 'quillstead.desktop.agent-runtime-session.v1'
  return { schemaVersion, apiOrigin: API_ORIGIN, accessToken, refreshToken }
}
