import { isDesktopClient } from '../bridge/desktop-bridge.ts'

declare global {
  interface ImportMetaEnv {
    /** Origin of the product's cloud API; fixed by the build, as is the next. */
    readonly QUILLSTEAD_API_ORIGIN?: string
    /** Another origin for the services that the shell starts on this computer. */
    readonly QUILLSTEAD_LOCAL_SERVICE_ORIGIN?: string
  }
}

/** Where this computer's own service is found, see `platform/cloud/origin.ts`. */
const OWN_SERVICE_ORIGIN = 'http://127.0.0.1:8011'

/** Without a trailing slash; empty when the build names none. */
export function getApiOrigin(): string {
  return trimmedOrigin(import.meta.env.QUILLSTEAD_API_ORIGIN)
}

/** Whether what the page sends to the service stays on this computer. */
export function hasOwnService(): boolean {
  return getApiOrigin() === OWN_SERVICE_ORIGIN
}

/** `label` names, for the user, what needs it. */
export function requireApiOrigin(label = '当前操作'): string {
  const origin = getApiOrigin()
  if (!origin && isDesktopClient()) throw missingOrigin(label, '桌面客户端')
  return origin || OWN_SERVICE_ORIGIN
}

/** In a plain browser without an origin the URL is relative to the page. */
export function buildApiUrl(path: string): string {
  const origin = getApiOrigin()
  if (!origin && isDesktopClient()) throw missingOrigin(`构建请求地址 ${path} 时`, '桌面客户端')
  return origin + withSlash(path)
}

/** For requests that have no relative form. */
export function buildWebApiUrl(path: string): string {
  const origin = getApiOrigin()
  if (!origin) throw missingOrigin(`构建请求地址 ${path} 时`, 'Web 生产环境')
  return origin + withSlash(path)
}

/** The base of all services. */
export function getApiRoot(): string {
  return buildApiUrl('/api')
}

/** The origin that the agent runtime on this computer works with. */
export function getLocalServiceApiOrigin(): string {
  return trimmedOrigin(import.meta.env.QUILLSTEAD_LOCAL_SERVICE_ORIGIN) || requireApiOrigin('启动 Quillstead 本地服务')
}

function trimmedOrigin(setting: string | undefined): string {
  return (setting ?? '').trim().replace(/\/$/, '')
}

function withSlash(path: string): string {
  return path.startsWith('/') ? path : `/${path}`
}

function missingOrigin(label: string, client: string): Error {
  return new Error(
    `${label}缺少生产 API 地址配置（QUILLSTEAD_API_ORIGIN）。` +
      `${client}必须连接显式配置的远端服务，不能回退到本地 localhost。`,
  )
}
