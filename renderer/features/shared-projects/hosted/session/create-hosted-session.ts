import { connectSharedProject } from './connect-shared-project.ts'
import { loadHostedProjectCodec } from '../hosted-codec-loader.ts'
import { localHostedBridge } from './local-hosted-bridge.ts'
import { LocalHostedSession } from './local-hosted-session.ts'
import type { SharedProjectConnection } from './shared-project-connection.ts'

export type HostedSession = LocalHostedSession<SharedProjectConnection>

/** All that leads to the homes of shared projects comes with this file, so it is loaded when somebody opens one. */
export function createHostedSession(currentLogin: () => string | undefined): HostedSession {
  return new LocalHostedSession({
    bridge: localHostedBridge,
    loadCodec: loadHostedProjectCodec,
    currentLogin,
    connect: connectSharedProject,
  })
}
