/** Names a workspace without saying where its folder lies. */
export type ProjectAddressRef = LocalProjectAddress | CloudProjectAddress

export interface LocalProjectAddress {
  readonly kind: 'local'
  readonly tenantId: string
  /** The workspace's runtime scope id. */
  readonly workspaceId: string
  readonly deviceId: string
}

export interface CloudProjectAddress {
  readonly kind: 'cloud'
  readonly tenantId: string
  readonly workspaceId: string
}

/** Names a shared project together with the home that it had when the service told of it. */
export interface HostedProjectReference {
  readonly kind: 'hosted'
  readonly projectId: string
  /** An encoded `WorkspaceHomeBinding`, as base64url without padding. */
  readonly canonicalHomeBinding: string
}

/** One text for each address. */
export function projectAddressKey(ref: ProjectAddressRef | HostedProjectReference): string {
  switch (ref.kind) {
    case 'local':
      return JSON.stringify(['local', ref.tenantId, ref.workspaceId, ref.deviceId])
    case 'cloud':
      return JSON.stringify(['cloud', ref.tenantId, ref.workspaceId])
    case 'hosted':
      return JSON.stringify(['hosted', ref.projectId, ref.canonicalHomeBinding])
    default:
      throw new Error('无法识别项目类型')
  }
}
