import { translate } from '../../shell/text/translate.ts'
import type { FormatFailure } from './format-failure.ts'

/** Why a file can't be shown, in the user's language, and where in the text. */
export function wordFormatFailure({ reason, params, message }: FormatFailure): string {
  const words = translate(`desktop.shared.artifacts.parser.${reason}`, params, message)
  const { line, column } = params
  const place = { message: words, line, column }
  return line
    ? translate('desktop.shared.artifacts.tableEditor.place', place, '{message}（第 {line} 行，第 {column} 列）')
    : words
}
