import { createConsoleLogger } from '../diagnostics/console-logger.ts'
import { getHttpAuthConfig } from './auth-config.ts'
import { createObservedFetch, createRequestLog, isCancellation, type FetchRoute } from './observed-fetch.ts'

const logger = createConsoleLogger('WebHttp')

const webRoute: Omit<FetchRoute, 'log'> = {
  send: () => (input, init) => fetch(input, init),
  authConfig: getHttpAuthConfig,
  isCurrent: (authorization) => authorization === `Bearer ${getHttpAuthConfig().tokenProvider.getToken()}`,
}

/** The page's own fetch. */
export const webFetch = createObservedFetch({ ...webRoute, log: createRequestLog(logger, () => 'browser-fetch') })

/** The same for streams, whose subscribers reconnect by themselves. */
export const nativeFetch = createObservedFetch({
  ...webRoute,
  log: {
    started: ({ url, method }) => logger.debug('[nativeFetch] 发起请求', { url, method }),
    finished: ({ url }, status) => logger.debug('[nativeFetch] 请求完成', { url, status }),
    failed({ url, headers, signal }, error) {
      if (signal?.aborted || isCancellation(error)) logger.debug('[nativeFetch] 请求已取消', { url })
      else if (headers.get('Accept')?.includes('text/event-stream')) {
        logger.debug('[nativeFetch] 流连接交由订阅层恢复', { url })
      } else logger.error('[nativeFetch] 请求失败', error, { url })
    },
  },
})
