/** What Markdown means by the address of a picture: that of a file may be written like one of the web. */
export function nameIn(address: string): string {
  try {
    return decodeURIComponent(address)
  } catch {
    return address
  }
}

/** Whether that leads somewhere else than to a file. */
export function isAddress(name: string): boolean {
  return /^(\w{2,}:|\/\/)/.test(name)
}
