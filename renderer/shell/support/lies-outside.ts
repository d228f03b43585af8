/** Whether a path leads out of the workspace. The shell opens no files there. Relative ones are seen from it. */
export function liesOutside(path: string, workspacePath: string): boolean {
  const [file, root] = [path.trim(), workspacePath].map((one) => one.replace(/[\\/]+/g, '/').replace(/\/$/, ''))
  const isAbsolute = /^(?:\/|[a-z]:\/)/i.test(file!)
  return isAbsolute && root !== '' && file !== root && !file!.startsWith(`${root}/`)
}
