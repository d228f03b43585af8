import { MAX_TREE_PATH_BYTES } from '@quillstead/types/shared-project-limits'
import { utf8Length } from '@quillstead/types/utf8'

/** An empty part, "." or "..", and what means something else on one system or other. */
const REFUSED = /(^|\/)\.{0,2}(\/|$)|[\0\\]/

/** Whether a path names something below the folder of a project, on every system. */
export function isProjectPath(path: string): boolean {
  const fits = path.length * 3 <= MAX_TREE_PATH_BYTES || utf8Length(path) <= MAX_TREE_PATH_BYTES
  return fits && !REFUSED.test(path)
}

/** The folder that holds it, or an empty text at the top. */
export function parentPath(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}
