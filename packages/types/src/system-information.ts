/** What a support request needs to know of a machine. */
export interface DesktopSystemInformation {
  application: { name: string; version: string }
  system: { platform: string; name: string; version: string; kernelVersion: string; architecture: string }
  hardware: { chip: string; logicalCpuCount: number; memoryBytes: number }
}

/** What the shell tells pages. The folder is for the user of this machine alone. */
export interface DesktopSystemAnswer extends DesktopSystemInformation {
  /** Where the application keeps everything. */
  dataFolder: string
}
