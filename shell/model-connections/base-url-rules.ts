/** Where a connection may lead: over https to an address in the open, or over http to a server on this computer. */
import { ModelConnectionError } from './model-connection-error.ts'

/** Answers the address as it is stored, without slashes at its end. */
export function assertSecureBaseUrl(baseUrl: string, allowsInsecureLoopback: boolean): string {
  const written = baseUrl.trim()
  if (!written) throw new ModelConnectionError('MODEL_BASE_URL_REQUIRED', 'model connection base URL is required')
  const url = URL.parse(written)
  if (!url) throw new ModelConnectionError('MODEL_BASE_URL_INVALID', 'model connection base URL is invalid')
  if (url.username || url.password) throw forbidden('must not embed credentials')
  const isAllowedLoopback = url.protocol === 'http:' && allowsInsecureLoopback && isLoopbackHost(url.hostname)
  if (!isAllowedLoopback) {
    if (url.protocol !== 'https:') {
      throw new ModelConnectionError('MODEL_BASE_URL_INSECURE', 'model connection base URL must use HTTPS')
    }
    if (isPrivateAddressLiteral(url.hostname)) throw forbidden('must not target a private network address')
  }
  return url.href.replace(/\/+$/, '')
}

export function isLoopbackHost(host: string): boolean {
  const address = plainAddress(host)
  return address === 'localhost' || address === '::1' || /^127(\.\d+){3}$/.test(address)
}

/** Names are never looked up, so one that leads to a private address passes. */
export function isPrivateAddressLiteral(host: string): boolean {
  const address = plainAddress(host)
  const octets = parseIpv4(address)
  if (!octets) return address.includes(':') && /^(?:::1?$|f[cd]|fe80)/.test(address)
  const [first, second] = octets
  return (
    [0, 10, 127].includes(first) ||
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168)
  )
}

/** Without brackets, and an IPv4 address in the clothes of an IPv6 one as itself. */
function plainAddress(host: string): string {
  const address = host
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
  const mapped = /^::ffff:(?:([\d.]+)|([\da-f]{1,4}):([\da-f]{1,4}))$/.exec(address)
  if (!mapped) return address
  const [, dotted, high = '', low = ''] = mapped
  return dotted ?? [high, low].flatMap((group) => [parseInt(group, 16) >> 8, parseInt(group, 16) & 0xff]).join('.')
}

function parseIpv4(address: string): [number, number, number, number] | null {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(address)) return null
  const octets = address.split('.').map(Number)
  return octets.every((octet) => octet <= 255) ? (octets as [number, number, number, number]) : null
}

function forbidden(reason: string): ModelConnectionError {
  return new ModelConnectionError('MODEL_BASE_URL_FORBIDDEN', `model connection base URL ${reason}`)
}
