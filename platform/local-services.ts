import path from 'node:path'
import { CLOUD_ORIGIN, cloudResolverRule, routeToCloud } from './cloud/origin.ts'
import type { DeviceHomes } from './cloud/service.ts'
import { createCloud, type Cloud } from './cloud/server.ts'
import { createCodeNotices, type ShowNotice } from './code-notices.ts'
import { PAGE_ORIGIN } from './window-host/page-origin.ts'
import { fetchWithKnownFailures } from './window-host/services/network.ts'

/** The services of this computer that pages and shell speak with. */
export interface LocalServices {
  /** Opens their ports. All else that they need is loaded later, since the start waits for this. */
  start(userDataRoot: string): Promise<StartedServices>
  /** Reaches them, and everybody else, from the shell. */
  fetch: typeof fetch
  /** For tests: within the application they end with the process, since others need them until then. */
  close(): Promise<void>
}

/** What the page engine has to know of them when it starts. */
export interface EngineKnowledge {
  /** By which rules it finds them. */
  resolverRules: readonly string[]
  /** Their hosts and ports. It keeps pages from everything else on this machine. */
  publicEndpoints: readonly string[]
}

export interface StartedServices extends EngineKnowledge {
  /** Where the cloud service of this computer really listens, for processes that know no rules. */
  cloudOrigin?: string
  /** From now on the cloud service asks the device about what lies there. One that runs elsewhere asks nobody here. */
  answerFromDevice?(homes: DeviceHomes): void
}

export interface LocalServicesOptions {
  /** Of the application. */
  version: string
  /** Where this build has the product's cloud. None is started unless that is this computer. */
  apiOrigin: string
  /** A cloud service that runs already, for development and tests. */
  cloudPort: number | null
  /** The application’s own: the cloud service publishes the skills and cases in it, and none without it. */
  resourcesRoot?: string
  /** Where pages come from besides the application's own origin. */
  developmentServerUrl: string | null
  notice: ShowNotice
  log?: Pick<Console, 'error'>
}

export function createLocalServices(options: LocalServicesOptions): LocalServices {
  const { version, apiOrigin, resourcesRoot, developmentServerUrl, notice, log = console } = options
  const isLocal = apiOrigin === CLOUD_ORIGIN
  let { cloudPort } = options
  let cloud: Cloud | null = null
  let homes: DeviceHomes | null = null

  async function startCloud(dir: string): Promise<number | null> {
    const notices = createCodeNotices(notice)
    const pageOrigins = [PAGE_ORIGIN, ...(developmentServerUrl ? [new URL(developmentServerUrl).origin] : [])]
    try {
      cloud = await createCloud({
        dir,
        pageOrigins,
        version,
        deliver: notices.show,
        withdraw: notices.withdraw,
        channelHome: () => homes?.channels ?? null,
        templateHome: () => homes?.templates ?? null,
        resourcesRoot,
        log,
      })
      return cloud.port
    } catch (error) {
      log.error('[cloud] no port can be opened: nobody can sign in', error)
      return null
    }
  }

  return {
    async start(userDataRoot) {
      if (!isLocal) return { resolverRules: [], publicEndpoints: [] }
      cloudPort ??= await startCloud(path.join(userDataRoot, 'cloud'))
      return {
        resolverRules: [cloudResolverRule(cloudPort)],
        publicEndpoints: cloudPort === null ? [] : [`127.0.0.1:${cloudPort}`],
        cloudOrigin: cloudPort === null ? undefined : `http://127.0.0.1:${cloudPort}`,
        answerFromDevice: cloud ? (given) => void (homes = given) : undefined,
      }
    },
    fetch: isLocal ? routeToCloud(fetchWithKnownFailures, () => cloudPort) : fetchWithKnownFailures,
    close: async () => cloud?.close(),
  }
}
