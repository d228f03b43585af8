import { createChildProcesses, ProgramError, type RunProgram } from './child-processes.ts'

export interface WindowlessNotice {
  title: string
  /** A sentence or two in plain words. */
  text: string
}

export interface WindowlessNoticeOptions {
  /** Without a display the terminal alone tells. */
  hasDisplay: boolean
  log: Pick<Console, 'error'>
  env?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
  run?: RunProgram
}

/**
 * Tells the user something while the application has no window that could show it, mostly why there won't be any. Settles
 * once the user has closed the dialog of the system.
 */
export async function tellWithoutWindow(notice: WindowlessNotice, options: WindowlessNoticeOptions): Promise<void> {
  const { hasDisplay, log, env = process.env, platform = process.platform, run = createChildProcesses().run } = options
  log.error(`${notice.title}: ${notice.text}`)
  if (!hasDisplay) return
  for (const { file, args, env: extra } of noticePrograms(notice, platform, env)) {
    try {
      await run(file, args, { env: { ...env, ...extra } })
      return
    } catch (error) {
      // Closed without its button.
      if (error instanceof ProgramError && error.exitCode === 1 && error.stderr === '') return
    }
  }
}

interface NoticeProgram {
  file: string
  args: string[]
  env?: Record<string, string>
}

/** Best first. None of them is sure to be there. */
function noticePrograms({ title, text }: WindowlessNotice, platform: string, env: NodeJS.ProcessEnv): NoticeProgram[] {
  if (platform === 'darwin') return [{ file: 'osascript', args: ['-e', SHOW_ALERT, title, text] }]
  if (platform === 'win32') {
    const args = ['-NoProfile', '-STA', '-Command', SHOW_MESSAGE_BOX]
    return [{ file: 'powershell.exe', args, env: { NOTICE_TITLE: title, NOTICE_TEXT: text } }]
  }
  const zenity = {
    file: 'zenity',
    args: ['--error', '--no-markup', '--width=420', `--title=${title}`, `--text=${text}`],
  }
  const kdialog = { file: 'kdialog', args: ['--title', title, '--error', text] }
  return [
    ...(env.XDG_CURRENT_DESKTOP?.includes('KDE') ? [kdialog, zenity] : [zenity, kdialog]),
    { file: 'notify-send', args: ['--urgency=critical', title, text] },
    { file: 'xmessage', args: ['-center', '-title', title, text] },
  ]
}

const SHOW_ALERT = `
  on run argv
    activate
    display alert (item 1 of argv) message (item 2 of argv) as critical
  end run`

/** The words travel in the environment, where no character has a meaning. */
const SHOW_MESSAGE_BOX = `
  Add-Type -AssemblyName System.Windows.Forms
  $front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
  [void][System.Windows.Forms.MessageBox]::Show($front, $env:NOTICE_TEXT, $env:NOTICE_TITLE, 'OK', 'Error')`
