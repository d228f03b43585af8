/*
 * Picks the parser for a table file by its extension or media type and brings the result into one
 * shape. Delimited text becomes a single sheet, while a workbook may give several.
 */
import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import { parseDelimitedText } from './delimited-text.ts'
import { FormatFailure } from './format-failure.ts'
import { parseXlsxPreview } from './spreadsheet.ts'
import { buildTableSheetView, type TableSheetView, type TableSource } from './table-sheet-view.ts'

export interface TablePreview {
  source: TableSource
  sheets: TableSheetView[]
}

export type TableFile = Pick<ArtifactReadResult, 'fileName' | 'mimeType' | 'textContent' | 'base64Content'> &
  Partial<Pick<ArtifactReadResult, 'size'>>

export function parseTablePreview(file: TableFile): TablePreview {
  const { fileName, mimeType, size, textContent = '', base64Content } = file
  // `Report.final.XLSX` gives `xlsx`. A name without a dot is taken whole, because -1 + 1 starts
  // the slice at 0.
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
  const mediaType = normalizeMediaType(mimeType)
  // Either sign is enough, and the first match wins: a `.csv` file with the media type for tabs is
  // split at tabs.
  if (extension === 'tsv' || mediaType === 'text/tab-separated-values') return parseText('tsv', textContent, '\t')
  if (extension === 'csv' || mediaType === 'text/csv') return parseText('csv', textContent, ',')
  if (extension === 'xlsx' || extension === 'xlsm' || mediaType.includes('spreadsheetml')) {
    // A file whose size isn't known counts as missing its content, not as empty.
    if (!base64Content) throw new FormatFailure(size === 0 ? 'emptyFile' : 'missingXlsxBinary')
    return { source: 'xlsx', sheets: parseXlsxPreview(base64Content) }
  }
  throw new FormatFailure('unsupportedTable')
}

function parseText(source: 'csv' | 'tsv', text: string, separator: string): TablePreview {
  return { source, sheets: [buildTableSheetView(source, parseDelimitedText(text, separator).rows)] }
}
