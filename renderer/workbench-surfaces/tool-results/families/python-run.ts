/*
 * Shows what a Python run left behind: status and measurements, printed output, error output,
 * diagnostics and the file it made. One export tells whether a call is such a run, and the other
 * builds the blocks without asking again, so the caller has to check first. The helpers answer
 * with undefined or an empty list when a value is unusable, which lets the builder put everything
 * together without testing each part.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { resolveToolPresentation } from '../presentations.ts'
import type { KeyValueRow, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipWithEllipsis } from '../values/clipping.ts'
import { counted } from '../values/formats.ts'
import { isPositiveInteger, nonNegativeInteger } from '../values/numbers.ts'
import { dataRecord, firstRawText, firstTrimmedText, recordOrEmpty } from '../values/readers.ts'
import { entryBlocks, keyValueRow, rowBlocks, statusRow } from '../values/tones-and-rows.ts'

const MAX_DIAGNOSTICS = 20

export function isPythonRunTool({ name, presentationAlias }: ToolCallView): boolean {
  // The key must match exactly, version included. A call that resolves to nothing gives undefined,
  // and so false.
  return resolveToolPresentation(name, presentationAlias)?.canonicalKey === 'data.python.run@5'
}

/** What came of a script. */
export function pythonRunResultBlocks(payload: JsonObject): ToolResultBlock[] {
  // Without data the record is empty, and the result is still shown, with the status failed.
  const data = dataRecord(payload) ?? {}
  const metrics = recordOrEmpty(data.metrics)
  const stdout = firstRawText(data.stdout)
  const stderr = firstRawText(data.stderr)
  // Each diagnostic gives one item or none, and flatMap removes the gaps. The cut comes
  // afterwards, so diagnostics without a message don't count towards the limit. The index is still
  // the place in the full list.
  const diagnostics = listOrEmpty(data.diagnostics)
    .flatMap((diagnostic, index) => diagnosticItem(recordOrEmpty(diagnostic), index))
    .slice(0, MAX_DIAGNOSTICS)
  return [
    ...rowBlocks(
      statusRow('status', translate('desktop.chat.timeline.toolResult.status'), data.status ?? 'failed'),
      metricRow('wall-time', 'duration', metrics.wall_time_millis, (count) => `${count} ms`),
      metricRow('input-bytes', 'input', metrics.input_bytes, bytes),
      metricRow('output-bytes', 'output', metrics.output_bytes, bytes),
      metricRow('output-files', 'outputFiles', metrics.output_files, (count) => counted('files', count)),
    ),
    ...(stdout ? [{ kind: 'code' as const, language: 'text', text: stdout }] : []),
    ...(stderr ? [{ kind: 'text' as const, text: stderr, tone: 'error' as const, preformatted: true }] : []),
    ...entryBlocks(translate('desktop.toolResults.pythonRun.diagnostics'), diagnostics),
    ...entryBlocks(translate('desktop.toolResults.pythonRun.projectFiles'), outputItem(recordOrEmpty(data.output))),
  ]
}

/**
 * A count of 0 gets a row, but a missing or negative one doesn't. The label is limited to four
 * names so that the composed message key stays known to the type checker.
 */
function metricRow(
  key: string,
  label: 'duration' | 'input' | 'output' | 'outputFiles',
  value: unknown,
  toText: (count: number) => string,
): KeyValueRow | undefined {
  const count = nonNegativeInteger(value)
  if (count === undefined) return undefined
  return keyValueRow(key, translate(`desktop.toolResults.pythonRun.${label}`), toText(count), undefined, 'muted')
}

/**
 * Bytes are not scaled to larger units here: 2048 becomes "2048 B".
 */
function bytes(count: number): string {
  return `${count} B`
}

function diagnosticItem(
  { message, path, line, column, severity, code }: JsonObject,
  index: number,
): ToolResultEntryItem[] {
  const text = firstTrimmedText(message)
  if (!text) return []
  const places = [line, column].filter(isPositiveInteger)
  const location = firstTrimmedText(path) && [firstTrimmedText(path), ...places].join(':')
  const word = textOrEmpty(severity)
  const meta = [translateValue('desktop.toolResults.pythonRun.severities', word, undefined, word), textOrEmpty(code)]
  // The index is part of the key, so two diagnostics with the same code, place and text stay
  // distinct.
  return [
    {
      key: [index, textOrEmpty(code), location, text].join(':'),
      title: clipWithEllipsis(text),
      ...(location && { subtitle: location }),
      meta: meta.filter(Boolean),
    },
  ]
}

/**
 * Returns a list of one or none, because the entry blocks take a list. Without a file name there
 * is no entry, even if version and size are known. A size of 0 is shown as "0 B".
 */
function outputItem({ filename, version, byte_length }: JsonObject): ToolResultEntryItem[] {
  const title = firstTrimmedText(filename)
  if (!title) return []
  const size = nonNegativeInteger(byte_length)
  const meta = [
    ...(isPositiveInteger(version) ? [translate('desktop.toolResults.general.versionNumber', { version })] : []),
    ...(size === undefined ? [] : [bytes(size)]),
  ]
  return [{ key: `output:${title}`, title, meta }]
}
