/*
 * Lays out the answer of a media inspection: the verdict with its tone, the written analysis, what
 * was heard and a list of findings. Each part appears only if the answer has something for it, and
 * a single sentence takes over when none does. Findings become entries one by one, with fix,
 * severity, sense and time range around the observation.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { hasText, translate, translateValue } from '../../../shell/text/translate.ts'
import type { ToolResultBlock, ToolResultEntryItem, ToolResultTone } from '../types/blocks.ts'
import { clipWithEllipsis } from '../values/clipping.ts'
import { isFiniteNumber } from '../values/numbers.ts'
import { dataRecord, firstRawText, firstScalarText, recordOrEmpty } from '../values/readers.ts'
import { entryBlocks, keyValueRow, rowBlocks, textBlocks } from '../values/tones-and-rows.ts'

const MAX_FINDINGS = 20

/**
 * Verdicts not listed here get no tone.
 */
const VERDICT_TONES: ReadonlyMap<string, ToolResultTone> = new Map([
  ['pass', 'success'],
  ['needs_revision', 'error'],
  ['unusable', 'error'],
])

/** What somebody who has watched and listened has to say. */
export function mediaInspectionResultBlocks(payload: JsonObject): ToolResultBlock[] {
  const data = dataRecord(payload) ?? {}
  const verdict = firstScalarText(data.verdict)
  const group = 'desktop.toolResults.mediaInspection.verdicts'
  // Checked first, so that an unknown verdict becomes empty text.
  const verdictText = hasText(group, verdict) ? translateValue(group, verdict) : ''
  // "answered" means that a question was answered, not that the media passed or failed, so it gets
  // a verdict row only in acceptance mode.
  const isJudged = verdict !== 'answered' || firstScalarText(data.mode) === 'acceptance'
  const label = translate('desktop.toolResults.mediaInspection.verdict')
  const analysis = firstRawText(data.analysis)
  const heard = firstRawText(data.transcript_observation)
  const findings = listOrEmpty(data.findings)
  const items = findings.slice(0, MAX_FINDINGS).flatMap((finding, index) => findingItem(recordOrEmpty(finding), index))
  // The count covers all findings, including those past the limit or without an observation.
  const blocks: ToolResultBlock[] = [
    ...(isJudged ? rowBlocks(keyValueRow('verdict', label, verdictText, undefined, VERDICT_TONES.get(verdict))) : []),
    ...(analysis ? [{ kind: 'document' as const, titleKey: 'analysis' as const, content: analysis }] : []),
    ...textBlocks(heard && translate('desktop.toolResults.mediaInspection.heard', { text: clipWithEllipsis(heard) })),
    ...entryBlocks(translate('desktop.toolResults.mediaInspection.findings'), items, findings.length),
  ]
  // With { verdict: 'answered' } alone, no part above yields a block, and the translated verdict
  // becomes the text. Without a known verdict the same sentence is used.
  if (blocks.length > 0) return blocks
  return textBlocks(verdictText || translate('desktop.toolResults.mediaInspection.verdicts.answered'))
}

function findingItem(finding: JsonObject, index: number): ToolResultEntryItem[] {
  const { observation, fix_hint, start_sec, end_sec, severity, modality, item_label } = finding
  const title = firstRawText(observation)
  // The empty list makes flatMap drop the finding; a fix without an observation would have nothing
  // to refer to.
  if (!title) return []
  const fix = firstRawText(fix_hint)
  // Tests for numbers, not for truth, so a start at 0 is kept. 1 and 2.5 give "1s - 2.5s"; one end
  // alone gives just "1s".
  const range = [start_sec, end_sec]
    .filter(isFiniteNumber)
    .map((second) => `${second}s`)
    .join(' - ')
  const severityWord = textOrEmpty(severity)
  const modalityWord = textOrEmpty(modality)
  const sense = translateValue('desktop.toolResults.mediaInspection.modalities', modalityWord, undefined, modalityWord)
  const meta = [
    translateValue('desktop.toolResults.mediaInspection.severities', severityWord, undefined, severityWord),
    sense,
    range,
    textOrEmpty(item_label),
  ]
  // The index keeps the keys of two findings on the same range and sense apart.
  return [
    {
      key: ['finding', index, range, modalityWord].join(':'),
      title: clipWithEllipsis(title),
      ...(fix && { body: translate('desktop.toolResults.mediaInspection.fix', { text: clipWithEllipsis(fix) }) }),
      meta: meta.filter(Boolean),
    },
  ]
}
