/*
 * Offers a downloader for skill archives that refuses each download; neither the network nor the
 * temporary folder it is given is used.
 */
import { unavailable } from '@quillstead/native-device-host/errors'
import type { DesktopHost } from '../../host/desktop-host.ts'

export function createQuillsteadSkillArchiveDownloader(_options: { net: DesktopHost['net']; tempRoot(): string }): {
  downloadSkillArchiveToTemp(payload: Record<string, unknown>): Promise<object>
} {
  return { downloadSkillArchiveToTemp: unavailable('Downloading skills') }
}
