/** Whether a path leads out of the workspace. The shell opens no files there. Relative ones are seen from it. */
export function liesOutside(path: string, workspacePath: string): boolean {
  const root = withoutDots(workspacePath)
  const isAbsolute = /^(?:[\\/]|[a-z]:[\\/])/i.test(path)
  const file = withoutDots(isAbsolute ? path : `${root}/${path}`)
  return root !== '' && file !== root && !file.startsWith(`${root}/`)
}

/** With "/" between its names, and none behind the last. */
function withoutDots(path: string): string {
  const names: string[] = []
  for (const name of path.split(/[\\/]+/)) {
    if (name === '..') names.pop()
    else if (name !== '.') names.push(name)
  }
  return names.join('/').replace(/\/$/, '')
}
