import type { SharingStatus } from './project-sharing-client.ts'

export type { SharingStatus }

/** How far the sharing of a folder has got, by the id under which the agent knows it. The device of its owner tells. */
export async function readSharingStatus(workspaceId: string): Promise<SharingStatus> {
  const [{ ProjectSharingClient }, { desktopSharingDevice }] = await Promise.all([
    import('./project-sharing-client.ts'),
    import('./sharing-device.ts'),
  ])
  await desktopSharingDevice.ready('project_sharing:status')
  return new ProjectSharingClient(desktopSharingDevice.send).status(workspaceId)
}
