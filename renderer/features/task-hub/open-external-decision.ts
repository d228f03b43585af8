import type { ExternalDecisionReceipt } from '@quillstead/types/desktop-commands/application'
import { askDesktop, isDesktopClient } from '../../shell/bridge/desktop-bridge.ts'
import { requireApiOrigin } from '../../shell/http/api-origin.ts'
import { getAccessToken } from '../../shell/http/auth-config.ts'
import { taskHubApi } from './task-hub-api.ts'

/** Of decisions that the service hasn't confirmed: asked for again, they must not count twice. */
const idempotencyKeys = new Map<string, string>()

/**
 * Has the page that a task comes from opened by the shell, which takes the address from the service alone: beside the
 * conversation when a browser session is named, else in the system's browser. One request key stands for one opening.
 */
export async function openTaskHubExternalDecision(
  requestKey: string,
  itemId: string,
  entryPoint: string,
  { browserSessionId }: { browserSessionId?: string } = {},
): Promise<ExternalDecisionReceipt> {
  const idempotencyKey = idempotencyKeys.get(requestKey) ?? crypto.randomUUID()
  idempotencyKeys.set(requestKey, idempotencyKey)
  const { decision_token } = await taskHubApi.createExternalLinkDecision(itemId, entryPoint, idempotencyKey)
  idempotencyKeys.delete(requestKey)

  if (!isDesktopClient()) throw new Error('task_hub_system_browser_unavailable')
  const access_token = getAccessToken()
  if (!access_token) throw new Error('task_hub_auth_required')
  return askDesktop('task_hub_open_external_decision', {
    decision_token,
    access_token,
    api_origin: requireApiOrigin('open Task Hub source safely'),
    ...(browserSessionId && { browser_session_id: browserSessionId }),
  })
}
