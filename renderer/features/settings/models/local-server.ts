/** Whether the address is that of a server on this computer, the only kind that may do without encryption. */
export function isLocalHttp(address: string | undefined): boolean {
  const url = URL.parse((address ?? '').trim())
  return url?.protocol === 'http:' && /^(localhost|127(\.\d+){3}|\[::1\])$/.test(url.hostname)
}

/** Such a server is often known without its scheme, as in "localhost:8080/v1". All other addresses stay as they are. */
export function withLocalScheme(address: string): string {
  const completed = `http://${address.trim()}`
  return isLocalHttp(completed) ? completed : address
}
