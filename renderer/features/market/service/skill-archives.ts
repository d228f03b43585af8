import type { DownloadedSkillArchive, SkillArchiveDownload } from '@quillstead/types/desktop-commands/application'
import { askDesktop } from '../../../shell/bridge/desktop-bridge.ts'

/** Skill archives on this computer, which only the shell can reach. */

/** Lets the user choose one; without a choice the path is empty. */
export function chooseSkillArchiveFile(): Promise<{ readonly canceled: boolean; readonly filePath: string }> {
  return askDesktop('local_skill_archive_pick_file')
}

export function downloadSkillArchive(request: SkillArchiveDownload): Promise<DownloadedSkillArchive> {
  return askDesktop('local_skill_archive_download', request)
}
