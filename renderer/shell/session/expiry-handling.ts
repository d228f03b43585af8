import { computed, ref, type Ref } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { translate } from '../text/translate.ts'
import { sessionHooks } from './session-hooks.ts'

const SIGN_IN_PATH = '/auth'
const ALERT_PAUSE_MS = 2000

export interface ExpiringSignIn {
  isHeld(): boolean
  clear(): void
}

export interface ExpiryHandling {
  /**
   * The way out of an expired sign-in: it is forgotten before the call returns, then the user is told, once for all who
   * notice it, and led to the sign-in page. Never rejects.
   */
  expire(reason: string): Promise<void>
  /**
   * For work by which the user ends their sign-in themselves: the service refuses whatever is still on its way, which is
   * no news to them. Only if they stay after all does a refusal count.
   */
  whileLeaving<Result>(work: () => Promise<Result>): Promise<Result>
  /** Such work goes on: what breaks off now does so by the user's wish. */
  isLeaving: Readonly<Ref<boolean>>
}

export function createExpiryHandling(signIn: ExpiringSignIn): ExpiryHandling {
  let running: Promise<void> | undefined
  let alertedAt = 0
  const departures = ref(0)
  let refusal: string | undefined

  async function end(reason: string): Promise<void> {
    const wasHeld = signIn.isHeld()
    signIn.clear()
    resetChat()
    if (wasHeld) detachRuntime()
    if (wasHeld && Date.now() - alertedAt > ALERT_PAUSE_MS) {
      alertedAt = Date.now()
      clientFeedback.alert({
        title: translate('dashboard.auth.expired.title', {}, '登录已失效'),
        description: translate('dashboard.auth.expired.description', {}, '为保护账户安全，请重新登录后继续使用。'),
        okText: translate('dashboard.auth.expired.signIn', {}, '重新登录'),
        variant: 'warning',
      })
    }
    await leaveForSignIn()
    logger().warn('检测到登录态过期，已强制退回登录页', { reason })
  }

  async function expire(reason: string): Promise<void> {
    if (departures.value > 0) return void (refusal = reason)
    await (running ??= end(reason)
      .catch((error: unknown) => logger().error('处理登录态过期失败', error, { reason }))
      .finally(() => (running = undefined)))
  }

  async function whileLeaving<Result>(work: () => Promise<Result>): Promise<Result> {
    departures.value++
    try {
      return await work()
    } finally {
      departures.value--
      if (departures.value === 0) {
        if (refusal && signIn.isHeld()) void expire(refusal)
        refusal = undefined
      }
    }
  }

  return { expire, whileLeaving, isLeaving: computed(() => departures.value > 0) }
}

const logger = () => getLogger('AuthExpiry')

function resetChat(): void {
  try {
    sessionHooks().resetChat()
    logger().info('已重置聊天状态')
  } catch (error) {
    logger().warn('重置聊天状态失败', error)
  }
}

function detachRuntime(): void {
  sessionHooks()
    .detachRuntime()
    .catch((error: unknown) => logger().warn('The agent runtime could not be detached', error))
}

async function leaveForSignIn(): Promise<void> {
  const { navigation } = sessionHooks()
  const path = navigation?.getCurrentPath() ?? location.pathname
  if (path === SIGN_IN_PATH) return
  if (navigation) await navigation.replace(SIGN_IN_PATH)
  else location.assign(SIGN_IN_PATH)
}
