/**
 * Why a file can't be shown. What reads files runs anywhere and has no texts, so the page words it: the reason names a
 * text of "desktop.shared.artifacts.parser".
 */
export class FormatFailure extends Error {
  override readonly name: string = 'FormatFailure'
  readonly reason: FormatFailureReason
  readonly params: Readonly<Record<string, string>>

  constructor(reason: FormatFailureReason, params: Readonly<Record<string, string>> = {}, message: string = reason) {
    super(message)
    this.reason = reason
    this.params = params
  }
}

export type FormatFailureReason =
  | 'xmlParseFailed'
  | 'tooLarge'
  | 'damaged'
  | 'emptyFile'
  | 'protected'
  | 'olderFormat'
  | 'tookTooLong'
  | 'workbookMissing'
  | 'noVisibleSheets'
  | 'emptySheet'
  | 'invalidSharedStringReference'
  | 'missingXlsxBinary'
  | 'unsupportedTable'
  | 'docxDocumentMissing'
  | 'docxBodyMissing'
  | 'pptSlidesMissing'
  | 'pptNoContent'
  | DelimitedFailureReason

export type DelimitedFailureReason = 'textAfterQuote' | 'quoteInField' | 'openQuote'
