/*
 * Turns a question for folders or a save path into the arguments, and on Windows also the
 * environment, of a program that shows the system's own dialog. The candidates are picked by
 * platform and desktop; nothing here starts a process. The path of a save question goes through
 * `proposedPath` in each candidate, and its filters through `patterns`, except on macOS, where the
 * script gets no filters. Several chosen folders come back joined by `ANSWER_SEPARATOR`.
 */
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join } from 'node:path'
import type { FileFilter } from '../../../shell/host/desktop-host.ts'

/**
 * `many` is only a wish: zenity and AppleScript heed it, the other two programs return one folder
 * at most.
 */
export type DialogQuestion =
  | { kind: 'folders'; many: boolean }
  | { kind: 'save'; defaultPath: string; filters: FileFilter[] }

export interface DialogOwner {
  /** Of the application, since the programs would show their own. */
  name: string
  /** The X11 window that the dialog stays in front of. */
  window: number | null
}

export interface DialogProgram {
  file: string
  args(question: DialogQuestion, owner: DialogOwner): string[]
  /**
   * Optional because only the PowerShell program needs it; the others carry the question in their
   * arguments.
   */
  env?(question: DialogQuestion): Record<string, string | undefined>
}

/** Stands between the answers; no usual name contains it. */
export const ANSWER_SEPARATOR = '\x1e'

/** The programs that may show a dialog of the system, best first. None of them is sure to be there. */
export function dialogPrograms(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): DialogProgram[] {
  if (platform === 'darwin') return [appleScript]
  if (platform === 'win32') return [powerShell]
  // "KDE" anywhere in the value puts kdialog first; anything else, or no value, puts zenity first.
  // Both stay listed, so there is a second one to try.
  return env.XDG_CURRENT_DESKTOP?.includes('KDE') ? [kdialog, zenity] : [zenity, kdialog]
}

const zenity: DialogProgram = {
  file: 'zenity',
  args(question, { name: title, window }) {
    const place = [`--title=${title}`, ...(window === null ? [] : ['--modal', `--attach=${window}`])]
    const common = ['--file-selection', ...place, `--separator=${ANSWER_SEPARATOR}`]
    if (question.kind === 'folders') {
      // The slash at the end opens the home folder itself instead of selecting it within its
      // parent.
      return [...common, '--directory', `--filename=${homedir()}/`, ...(question.many ? ['--multiple'] : [])]
    }
    const filters = question.filters.map(({ name, extensions }) => {
      // zenity splits a filter at the bar, so a bar in the name becomes a space: "Logs" with zip
      // and gz gives "Logs | *.zip *.gz".
      return `--file-filter=${name.replaceAll('|', ' ')} | ${patterns(extensions).join(' ')}`
    })
    return [...common, '--save', '--confirm-overwrite', `--filename=${proposedPath(question.defaultPath)}`, ...filters]
  },
}

/** Knows only one folder at a time. */
const kdialog: DialogProgram = {
  file: 'kdialog',
  args(question, { name: title, window }) {
    const place = ['--title', title, ...(window === null ? [] : ['--attach', String(window)])]
    if (question.kind === 'folders') return [...place, '--getexistingdirectory', homedir()]
    const filters = question.filters.map(({ name, extensions }) => {
      // Here the patterns stand in the brackets, so brackets and bars in the name would be
      // misread: "Logs (*.zip *.gz)".
      return `${name.replaceAll(/[()|]/g, ' ')} (${patterns(extensions).join(' ')})`
    })
    // All filters share one argument, a line for each; without filters the argument is left out.
    const filter = filters.length > 0 ? [filters.join('\n')] : []
    return [...place, '--getsavefilename', proposedPath(question.defaultPath), ...filter]
  },
}

const appleScript: DialogProgram = {
  file: 'osascript',
  args(question) {
    if (question.kind === 'folders') return ['-e', CHOOSE_FOLDERS, String(question.many)]
    const path = proposedPath(question.defaultPath)
    return ['-e', CHOOSE_SAVE_PATH, dirname(path), basename(path)]
  },
}

/**
 * Error -128 is a cancelled dialog and becomes an empty answer; other errors make the script fail.
 * `character id 30` is the same sign as `ANSWER_SEPARATOR`, so both must change together.
 */
const CHOOSE_FOLDERS = `
  on run argv
    activate
    try
      set chosen to (choose folder multiple selections allowed (item 1 of argv is "true")) as list
    on error number -128
      return ""
    end try
    set paths to {}
    repeat with entry in chosen
      set end of paths to POSIX path of entry
    end repeat
    set AppleScript's text item delimiters to character id 30
    return paths as text
  end run`

const CHOOSE_SAVE_PATH = `
  on run argv
    activate
    set {place, proposal} to {POSIX file (item 1 of argv), item 2 of argv}
    try
      return POSIX path of (choose file name default location place default name proposal)
    on error number -128
      return ""
    end try
  end run`

/** The question travels in the environment, where no character has a meaning. */
const powerShell: DialogProgram = {
  file: 'powershell.exe',
  // Windows Forms dialogs need a single-threaded apartment, hence `-STA`.
  args: ({ kind }) => ['-NoProfile', '-STA', '-Command', kind === 'folders' ? SHOW_FOLDER_DIALOG : SHOW_SAVE_DIALOG],
  env(question) {
    if (question.kind === 'folders') return {}
    const path = proposedPath(question.defaultPath)
    const filters = question.filters.map(({ name, extensions }) => {
      // Names and patterns alternate between bars, as in "Logs|*.zip;*.gz|All|*", so a bar within
      // a name would shift the pairs.
      return `${name.replaceAll('|', ' ')}|${patterns(extensions).join(';')}`
    })
    return { DIALOG_FOLDER: dirname(path), DIALOG_NAME: basename(path), DIALOG_FILTER: filters.join('|') }
  },
}

/**
 * UTF-8 output keeps paths whole that the console's code page could not express. The form is never
 * shown; as a topmost owner it keeps the dialog in front.
 */
const WINDOWS_DIALOG = `
  [Console]::OutputEncoding = [Text.Encoding]::UTF8
  Add-Type -AssemblyName System.Windows.Forms
  $front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }`

const SHOW_FOLDER_DIALOG = `${WINDOWS_DIALOG}
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  if ($dialog.ShowDialog($front) -eq 'OK') { [Console]::Out.Write($dialog.SelectedPath) }`

const SHOW_SAVE_DIALOG = `${WINDOWS_DIALOG}
  $dialog = New-Object System.Windows.Forms.SaveFileDialog
  $dialog.InitialDirectory = $env:DIALOG_FOLDER
  $dialog.FileName = $env:DIALOG_NAME
  $dialog.Filter = $env:DIALOG_FILTER
  if ($dialog.ShowDialog($front) -eq 'OK') { [Console]::Out.Write($dialog.FileName) }`

/** A mere name is offered in the user's own folder. Always absolute, so never taken for an option. */
function proposedPath(defaultPath: string): string {
  // In the home folder /home/me, "--help" becomes "/home/me/--help".
  return isAbsolute(defaultPath) ? defaultPath : join(homedir(), defaultPath)
}

function patterns(extensions: string[]): string[] {
  // "zip" becomes "*.zip"; a lone star stays, since outside Windows "*.*" would miss names without
  // a dot.
  return extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`))
}
