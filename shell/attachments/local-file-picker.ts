/*
 * Opens a native file chooser and reduces its answer to a canceled flag plus paths. On macOS
 * attachments come from a script run through osascript, whose printed JSON readChoice parses. On
 * other platforms, and for the skill archive everywhere, the host's dialog is used and an empty
 * answer counts as canceled. Both ways log the chooser and the cursor position before the panel
 * opens.
 */
import { fileURLToPath } from 'node:url'
import { normalizeArray, normalizeObject, text } from '../environment/shared-helpers.ts'
import type { ChildProcesses, HostDialogs, HostScreen, HostWindow } from '../host/desktop-host.ts'

export interface LocalFilePickerDependencies {
  platform: NodeJS.Platform
  dialogs: Pick<HostDialogs, 'open'>
  getMainWindow(): HostWindow | null
  runProgram: ChildProcesses['run']
  screen: Pick<HostScreen, 'cursor'>
  logger: Pick<Console, 'info'>
}

export interface LocalFilePicker {
  pickLocalAttachmentFiles(): Promise<{ canceled: boolean; filePaths: string[] }>
  /** The path is empty when the user cancels. */
  pickLocalSkillArchiveFile(): Promise<{ canceled: boolean; filePath: string }>
}

/** Lets the user choose files of this machine. */
export function createLocalFilePicker({
  platform,
  dialogs,
  getMainWindow,
  runProgram,
  screen,
  logger,
}: LocalFilePickerDependencies): LocalFilePicker {
  function announce(chooser: string): void {
    logger.info('[local_attachment_pick_files] opening native panel', { chooser, cursor: screen.cursor() })
  }

  return {
    async pickLocalAttachmentFiles() {
      if (platform === 'darwin') {
        announce('macos-system-panel')
        // AppleScript is osascript's default language, so -l has to name JavaScript; -e passes the
        // script as text.
        const args = ['-l', 'JavaScript', '-e', CHOOSE_ATTACHMENTS]
        const { stdout } = await runProgram('/usr/bin/osascript', args, { maxBytes: 1024 * 1024 })
        return readChoice(stdout)
      }
      announce('attachment-dialog')
      const filePaths = await dialogs.open(getMainWindow(), { many: true })
      return { canceled: filePaths.length === 0, filePaths }
    },

    async pickLocalSkillArchiveFile() {
      announce('skill-archive-dialog')
      const filters = [{ name: '技能压缩包', extensions: ['zip'] }]
      // The default covers an empty list, so a canceled dialog gives '' and canceled: true.
      const [filePath = ''] = await dialogs.open(getMainWindow(), { filters })
      return { canceled: filePath === '', filePath }
    },
  }
}

/** Its value is what the program prints. */
const CHOOSE_ATTACHMENTS = `(() => {
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  try {
    const files = app.chooseFile({ withPrompt: '选择附件', multipleSelectionsAllowed: true })
    return JSON.stringify({ canceled: false, filePaths: [].concat(files).map(String) })
  } catch (error) {
    if (error.errorNumber === -128) return JSON.stringify({ canceled: true, filePaths: [] })
    return JSON.stringify({ canceled: false, filePaths: [], error: String(error.message || error) })
  }
})()`

function readChoice(output: string): { canceled: boolean; filePaths: string[] } {
  // Blank output is parsed as {}, since JSON.parse would throw on an empty text.
  const { canceled, filePaths, error } = normalizeObject(JSON.parse(output.trim() || '{}'))
  // The script catches its own failures and prints them as error, so this throw is what brings
  // them to the caller. Canceling, error number -128, prints no error and passes.
  if (error) throw new Error(String(error))
  const paths = normalizeArray(filePaths).map(text).filter(Boolean)
  return {
    canceled: Boolean(canceled),
    filePaths: paths.map((path) => (/^file:\/\//i.test(path) ? fileURLToPath(path) : path)),
  }
}
