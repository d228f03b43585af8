import { normalizePathSlashes } from '../../../artifacts/model/artifact-paths.ts'

/** Where an artifact lies in the folder of its conversation, with "/" on every system; nothing if it lies elsewhere. */
export function workspacePathOf(source: string | undefined, workspaceRoot: string): string | undefined {
  const path = normalizePathSlashes(source ?? '')
  if (!path || isAddress(source ?? '')) return undefined
  if (!/^(\/|[a-z]:\/)/i.test(path)) return path.replace(/^(\.\/)+/, '') || undefined
  const root = normalizePathSlashes(workspaceRoot).replace(/\/$/, '')
  return root && path.startsWith(`${root}/`) ? path.slice(root.length + 1) : undefined
}

/** One with a scheme, such as https://… */
export function isAddress(source: string): boolean {
  return /^\s*([a-z][a-z\d+.-]*:\/\/|data:|blob:)/i.test(source)
}
