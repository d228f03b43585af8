/** What disk threads do for `move-files.ts`. It becomes a script of its own, so Node's modules come from `process`. */
import { serveDiskWork } from './serve-disk-work.ts'

export type NameWork = typeof NAME_WORK

/** Each answers the names that it failed with. The caller takes those one by one, and so learns why. */
const NAME_WORK = {
  link(source: string, target: string, names: readonly string[]): string[] {
    const { linkSync } = process.getBuiltinModule('node:fs')
    return failing(names, (name) => linkSync(`${source}/${name}`, `${target}/${name}`))
  },

  unlink(folder: string, names: readonly string[]): string[] {
    const { unlinkSync } = process.getBuiltinModule('node:fs')
    return failing(names, (name) => unlinkSync(`${folder}/${name}`))
  },
}

export function serve(): void {
  serveDiskWork(NAME_WORK)
}

function failing(names: readonly string[], work: (name: string) => void): string[] {
  return names.filter((name) => {
    try {
      work(name)
      return false
    } catch {
      return true
    }
  })
}
