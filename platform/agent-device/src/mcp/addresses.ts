/** Whether the program behind the address runs on this computer. */
export function isOnThisComputer(url: string): boolean {
  return /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(new URL(url).hostname)
}
