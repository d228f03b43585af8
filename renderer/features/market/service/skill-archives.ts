import { askDesktop } from '../../../shell/bridge/desktop-bridge.ts'

/** Skill archives on this computer, which only the shell can reach. */

export interface SkillArchiveDownload {
  readonly url: string
  readonly filename?: string
  /** What arrives with another digest is thrown away. */
  readonly sha256?: string
  /** 25 MiB without it. */
  readonly maxBytes?: number
}

export interface DownloadedSkillArchive {
  readonly filePath: string
  readonly fileName: string
  readonly size: number
  readonly sha256: string
}

/** Lets the user choose one; without a choice the path is empty. */
export function chooseSkillArchiveFile(): Promise<{ readonly canceled: boolean; readonly filePath: string }> {
  return askDesktop('local_skill_archive_pick_file')
}

export function downloadSkillArchive(request: SkillArchiveDownload): Promise<DownloadedSkillArchive> {
  return askDesktop('local_skill_archive_download', request)
}
