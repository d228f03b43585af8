import { AppError } from './app-error.ts'
import { getLogger } from './logger.ts'
import { normalizeUiError } from './ui-error.ts'

/** Notices that a browser raises as errors although nothing failed. */
const IGNORED = /^ResizeObserver loop/

let isInstalled = false

/**
 * From now on whatever nobody caught goes to the log and, worded for the user, to `handleError`: its code is the kind
 * of failure, "cancelled" for one that concerns nobody. Only the first call counts.
 */
export function setupGlobalErrorHandling(handleError: (error: AppError) => void = () => {}): void {
  if (isInstalled) return
  isInstalled = true
  const logger = getLogger('GlobalErrorHandler')

  const hand = (error: unknown, source: string) => {
    const { kind, message } = normalizeUiError(error, { source, presentation: 'toast' })
    handleError(new AppError(message, { code: kind, context: { source }, originalError: error }))
  }
  window.addEventListener('unhandledrejection', (event) => {
    event.preventDefault()
    logger.error('Unhandled promise rejection', event.reason)
    hand(event.reason, 'global_unhandledrejection')
  })
  window.addEventListener('error', (event) => {
    event.preventDefault()
    if (IGNORED.test(event.message)) return
    logger.error('Unhandled error', event.error ?? event.message)
    if (event.error) hand(event.error, 'global_error')
  })
  logger.info('Global error handler setup completed')
}
