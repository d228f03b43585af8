import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** The revision that the build has written into the application's manifest; "development" when it wrote none. */
export function readBuildRevision(applicationRoot: string): string {
  const revision = readManifest(join(applicationRoot, 'package.json'))?.quillsteadBuild?.revision
  return typeof revision === 'string' && revision.trim() ? revision.trim() : 'development'
}

function readManifest(path: string): { quillsteadBuild?: { revision?: unknown } } | null {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return null
  }
}
