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

/** One text for each address. */
export function projectAddressKey(ref: ProjectAddressRef): string {
  switch (ref.kind) {
    case 'local':
      return JSON.stringify(['local', ref.tenantId, ref.workspaceId, ref.deviceId])
    case 'cloud':
      return JSON.stringify(['cloud', ref.tenantId, ref.workspaceId])
    default:
      throw new Error('无法识别项目类型')
  }
}
