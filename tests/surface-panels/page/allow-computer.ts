import { configureDesktopHttpAuth } from '../../../renderer/shell/http/auth-config.ts'
import { httpClient } from '../../../renderer/shell/http/http-client.ts'

/** The account and the device let the agent use the computer. Answers what the shell says of it. */
export function allowComputer() {
  configureDesktopHttpAuth({ tokenProvider: { getToken: () => 'token' } })
  const preference = { capability_id: 'computer-use', product: 'quillstead', revision: 1, enabled: true }
  Object.assign(httpClient, { get: async () => ({ data: preference }) })
  const isThere = { supported: true, installed: true, provisioned: true, compatible: true, enabled: true }
  return { device_tool_provider_status: () => ({ ...isThere, configuration_revision: '1' }) }
}
