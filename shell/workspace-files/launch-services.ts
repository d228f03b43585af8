/** Asks macOS which applications open a file. */
import type { ChildProcesses } from '../host/desktop-host.ts'

/**
 * When it comes from `parseApplication`, `path` is never empty, but `name` can be.
 */
export interface OpenApplication {
  path: string
  name: string
  /** Empty when it has none. */
  bundleId: string
}

export interface OpenApplications {
  defaultApp: OpenApplication | null
  /** As the system lists them; the default one may be among them. */
  apps: OpenApplication[]
}

/**
 * Runs a script that prints one JSON object and checks that field by field. On other platforms it
 * answers with nothing found and starts no program. Whatever `run` throws, and output that is not
 * JSON, reaches the caller as an error.
 */
export async function readLaunchServicesOpenApplications(
  filePath: string,
  { run, platform = process.platform }: { run: ChildProcesses['run']; platform?: NodeJS.Platform },
): Promise<OpenApplications> {
  if (platform !== 'darwin') return { defaultApp: null, apps: [] }
  // The file's path is an argument of its own and not part of the script's text, so quotes in it
  // cannot change the script.
  const { stdout } = await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', QUERY, filePath], {
    timeoutMs: 5000,
    maxBytes: 1024 * 1024,
  })
  // Blank output counts as an empty object, which yields no default and an empty list.
  const { defaultApp, apps } = JSON.parse(stdout.trim() || '{}') as Partial<Record<keyof OpenApplications, unknown>>
  return {
    defaultApp: parseApplication(defaultApp),
    apps: Array.isArray(apps) ? apps.map(parseApplication).filter((application) => application !== null) : [],
  }
}

/** Runs in the system's script runner. */
const QUERY = `
ObjC.import('AppKit')
function run([filePath]) {
  const workspace = $.NSWorkspace.sharedWorkspace
  const file = $.NSURL.fileURLWithPath(filePath)
  const all = workspace.URLsForApplicationsToOpenURL(file)
  return JSON.stringify({
    defaultApp: describe(workspace.URLForApplicationToOpenURL(file)),
    apps: Array.from({ length: Number(all.count) }, (_, index) => describe(all.objectAtIndex(index))).filter(Boolean),
  })
}
function describe(url) {
  const path = ObjC.unwrap(url.path)
  if (!path) return null
  return {
    path,
    name: ObjC.unwrap($.NSFileManager.defaultManager.displayNameAtPath(path)) ||
      path.split('/').pop().replace(/\\.app$/, ''),
    bundleId: ObjC.unwrap($.NSBundle.bundleWithURL(url).bundleIdentifier) || '',
  }
}`

function parseApplication(value: unknown): OpenApplication | null {
  const { path, name, bundleId } = (value ?? {}) as Partial<Record<keyof OpenApplication, unknown>>
  // Without a path there is nothing to open, so the entry is dropped; a missing name or identifier
  // only becomes an empty text.
  if (typeof path !== 'string' || !path) return null
  return { path, name: typeof name === 'string' ? name : '', bundleId: typeof bundleId === 'string' ? bundleId : '' }
}
