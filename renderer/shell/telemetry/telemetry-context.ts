/*
 * Gathers what is sent along with each batch about the installation and its system. The anonymous
 * id comes from local storage, the installation id from the desktop bridge, the rest from the user
 * agent. Failures in storage or in the bridge don't reach the caller: a fresh id or the anonymous
 * id steps in.
 */
import { invokeDesktopCommand, isDesktopClient } from '../bridge/desktop-bridge.ts'
import { memberOf } from '../diagnostics/thrown-values.ts'

/** Where events come from. Nothing in it names the user. */
export interface TelemetryContext {
  anonymous_id: string
  installation_id: string
  client_app: 'desktop'
  client_version: string
  channel: string
  platform: string
  arch: string
  os_name: string
  os_version: string
}

const STORAGE_KEY = 'quillstead.telemetry.anonymous_id'

export async function readTelemetryContext(): Promise<TelemetryContext> {
  const anonymousId = readAnonymousId()
  // The promise is kept, not its result, so calls that overlap share one question to the bridge.
  // An answer of undefined is kept too and isn't asked for again.
  installationId ??= readInstallationId()
  return {
    anonymous_id: anonymousId,
    installation_id: (await installationId) ?? anonymousId,
    client_app: 'desktop',
    client_version: '',
    channel: 'stable',
    ...describePlatform(navigator),
  }
}

/** The user agent carries the words of the system and the processor, whatever the window host. */
function describePlatform({ userAgent, platform }: Pick<Navigator, 'userAgent' | 'platform'>) {
  // "Mac OS X 10_15_7" gives "10_15_7", whose underscores become dots below.
  const [, macVersion] = /Mac OS X ([\d._]+)/.exec(userAgent) ?? []
  const [, windowsVersion] = /Windows NT ([\d.]+)/.exec(userAgent) ?? []
  const system = [
    ['Mac OS X', 'macOS'],
    ['Windows NT', 'Windows'],
    ['Linux', 'Linux'],
  ]
  // Without a match the name stays undefined, and the navigator's platform takes its place.
  const [, name] = system.find(([word = '']) => userAgent.includes(word)) ?? []
  return {
    platform: /mac/i.test(platform) ? 'mac' : 'unknown',
    arch: userAgent.includes('arm64') ? 'arm64' : 'universal',
    os_name: name ?? (platform || 'unknown'),
    os_version: macVersion?.replaceAll('_', '.') ?? windowsVersion ?? 'unknown',
  }
}

let installationId: Promise<string | undefined> | undefined

async function readInstallationId(): Promise<string | undefined> {
  if (!isDesktopClient()) return undefined
  try {
    const id = memberOf(await invokeDesktopCommand('app_update_get_installation_id'), 'installationId')
    // An empty id must become undefined, since `??` in the caller would let an empty string
    // through.
    return typeof id === 'string' && id ? id : undefined
  } catch {
    return undefined
  }
}

function readAnonymousId(): string {
  const fresh = `anon_${crypto.randomUUID()}`
  try {
    const stored = localStorage.getItem(STORAGE_KEY)
    if (stored) return stored
    localStorage.setItem(STORAGE_KEY, fresh)
  } catch {
    // Without storage every batch comes from somebody else.
  }
  return fresh
}
