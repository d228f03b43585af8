import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ConversationEntry, ConversationEntryArtifact, SystemNotice } from '../domain/entry.ts'
import { rollUpEntryStatus } from '../domain/run-roll-ups.ts'
import { oncePer, StableResults } from '../domain/stable-results.ts'
import { isEntryInProgress, type TimelineItemStatus } from '../domain/status-tests.ts'

/** An entry as it is, everything that an agent did for one question with the parts in `blocks`, or a notice. */
export type TimelineRow = ConversationEntry

export interface TimelineRowOptions {
  /** The run that the user is stopping. */
  stoppingRunId?: string
  /** Messages that the user is taking back. */
  recallingEntryIds?: readonly string[]
}

/** Rows whose entries haven't changed are the same objects as the last time. */
export function projectTimelineRows(
  entries: readonly ConversationEntry[],
  options: TimelineRowOptions = {},
): TimelineRow[] {
  const recalling = new Set(options.recallingEntryIds)
  const ordinals = new Map<string, number>()
  const sections = splitIntoGroups(entries).map(({ key, group }): Section => {
    if (key === undefined) {
      const rows = group.filter(isVisibleAlone)
      const recalled = rows.find(({ id }) => recalling.has(id))
      return { rows: recalled ? [...rows, noticeRow(recalled, 'conversation.recalling')] : rows }
    }
    const ordinal = (ordinals.get(key) ?? 0) + 1
    ordinals.set(key, ordinal)
    const last = group.at(-1)!
    const row = mergedRows.of(last, [key, ordinal, ...group], () => mergeAssistantResponse(key, ordinal, group))
    return row ? { rows: [row], lastOfRun: row } : { rows: [], lastOfRun: last }
  })
  tellPausesOnce(sections)
  const isStopShown = tellEnds(sections, entries, options.stoppingRunId)
  const rows = sections.flatMap((section) => section.rows)
  if (options.stoppingRunId === undefined || isStopShown) return rows
  const stop = { runId: options.stoppingRunId, status: NOTICE_STATUS['run.cancelling'] }
  return [...rows, systemNoticeRow(entries.at(-1), 'run.cancelling', stop)]
}

/** What stands in one row: everything that one agent did for one question, as far as nothing else comes between. */
export function timelineGroupKey(entry: ConversationEntry): string | undefined {
  const { kind, runId, turnId, participantKind, participantId, participantName } = entry
  if (kind === 'interaction' || !runId || participantKind !== 'agent') return undefined
  return `${turnId ?? runId}:${participantId ?? (participantName || participantKind)}`
}

export function isVisibleAlone(entry: ConversationEntry): boolean {
  const { kind, text, artifacts, attachments = [], status, systemNotice, contextCompaction } = entry
  switch (kind) {
    case 'message':
      return text !== '' || artifacts.length + attachments.length > 0 || status === 'streaming' || status === 'pending'
    case 'reasoning':
      return text !== '' || artifacts.length > 0
    case 'system':
    case 'status':
      return !!systemNotice || !!contextCompaction || text !== ''
    default:
      return true
  }
}

/** Answers nothing for a group of which nothing shows. The same group met again after other rows has a higher ordinal. */
export function mergeAssistantResponse(
  key: string,
  ordinal: number,
  group: readonly ConversationEntry[],
): TimelineRow | undefined {
  const blocks = group.filter(isVisibleAlone)
  const [first] = blocks
  if (!first || isStoppedWithoutContent(group)) return undefined
  const messages = blocks.filter(({ kind, text }) => kind === 'message' && text !== '')
  const anchor = messages.at(-1) ?? blocks.at(-1)!
  const ofRun = group.findLast(({ runId, runStatus }) => runId && runStatus) ?? anchor
  const status = rollUpEntryStatus(group)
  return withoutAbsent<TimelineRow>({
    ...anchor,
    runId: ofRun.runId,
    runStatus: ofRun.runStatus,
    runSourceMessageId: ofRun.runSourceMessageId,
    runWaitReason: ofRun.runWaitReason,
    runAttempt: ofRun.runAttempt,
    runRetry: ofRun.runRetry,
    runRecovery: ofRun.runRecovery,
    runFailure: ofRun.runFailure,
    id: `assistant-response:${key}${ordinal > 1 ? `:${ordinal}` : ''}`,
    kind: messages.length > 0 ? 'message' : anchor.kind,
    status,
    text: messages.map(({ text }) => text).join('\n\n'),
    participantId: first.participantId,
    participantName: first.participantName,
    participantKind: first.participantKind,
    participantAvatar: first.participantAvatar ?? anchor.participantAvatar,
    participantNameKey: first.participantNameKey ?? anchor.participantNameKey,
    artifacts: isEntryInProgress(status, ofRun.runStatus) ? draftsIn(blocks) : joinArtifacts(blocks),
    occurredAt: Math.min(...group.map(({ occurredAt }) => occurredAt)),
    updatedAt: Math.max(...group.map(({ updatedAt }) => updatedAt)),
    blocks,
  })
}

function isStoppedWithoutContent(group: readonly ConversationEntry[]): boolean {
  const runStatus = group.findLast((entry) => entry.runStatus)?.runStatus
  if (runStatus !== 'cancelled' && runStatus !== 'interrupted') return false
  return !group.some(({ artifacts, contextCompaction, kind, text }) => {
    return artifacts.length > 0 || contextCompaction || (text !== '' && (kind === 'message' || kind === 'reasoning'))
  })
}

/** Notes that somebody may want to read along. All else comes with the last word. */
function draftsIn(entries: readonly ConversationEntry[]): ConversationEntryArtifact[] {
  return entries.flatMap(({ artifacts }) => artifacts).filter(({ draftText }) => draftText !== undefined)
}

function joinArtifacts(entries: readonly ConversationEntry[]): ConversationEntryArtifact[] {
  const joined = new Map<string, ConversationEntryArtifact>()
  for (const { artifacts } of entries) {
    for (const artifact of artifacts) if (!joined.has(artifact.id)) joined.set(artifact.id, artifact)
  }
  return withoutCopies([...joined.values()])
}

/** Of a published file the agent keeps a copy, which takes its place when it is gone. */
function withoutCopies(artifacts: ConversationEntryArtifact[]): ConversationEntryArtifact[] {
  const placeOfCopy = ({ provenance }: ConversationEntryArtifact) => provenance?.materializedFrom
  const copied = new Set(artifacts.map(placeOfCopy))
  const files = artifacts.filter(({ source }) => source !== undefined && copied.has(source))
  const gone = files.filter(({ availability }) => availability === 'missing')
  const isThere = (path: string | undefined) => files.some((file) => file.source === path && !gone.includes(file))
  return artifacts.filter((artifact) => !gone.includes(artifact) && !isThere(placeOfCopy(artifact)))
}

/** Tells of something that happens to a run or to a message. */
export function systemNoticeRow(
  entry: ConversationEntry | undefined,
  systemNotice: SystemNotice,
  { runId = entry?.runId, status = 'completed' }: { runId?: string; status?: TimelineItemStatus } = {},
): TimelineRow {
  const updatedAt = entry?.updatedAt ?? 0
  return withoutAbsent<TimelineRow>({
    id: `system-notice:${systemNotice}:${runId || entry?.turnId || entry?.id || systemNotice}`,
    kind: 'system',
    status,
    text: '',
    participantName: '',
    participantKind: 'system',
    runId: runId as TimelineRow['runId'],
    runSourceMessageId: entry?.runSourceMessageId,
    runAttempt: entry?.runAttempt || undefined,
    runFailure: systemNotice === 'run.failed' ? entry?.runFailure : undefined,
    // Tells whether the user has ended it.
    runStatus: systemNotice === 'run.interrupted' ? entry?.runStatus : undefined,
    approvalChoices: [],
    artifacts: [],
    systemNotice,
    occurredAt: updatedAt,
    updatedAt,
  })
}

/** How the end of a run, or its approach, is told below the run's last row. */
export function endNoticeOf({ runStatus }: ConversationEntry): SystemNotice | undefined {
  if (runStatus === 'cancelling') return 'run.cancelling'
  if (runStatus === 'failed') return 'run.failed'
  return runStatus === 'cancelled' || runStatus === 'interrupted' ? 'run.interrupted' : undefined
}

const NOTICE_STATUS: Partial<Record<SystemNotice, TimelineItemStatus>> = {
  'run.cancelling': 'streaming',
  'conversation.recalling': 'streaming',
  'run.failed': 'failed',
}

const mergedRows = new StableResults<ConversationEntry, TimelineRow | undefined>()
const noticeRows = new StableResults<ConversationEntry, TimelineRow>()

function noticeRow(entry: ConversationEntry, notice: SystemNotice): TimelineRow {
  return noticeRows.of(entry, [notice], () => systemNoticeRow(entry, notice, { status: NOTICE_STATUS[notice] }))
}

interface Group {
  /** Absent for an entry that stands alone. */
  key?: string
  group: ConversationEntry[]
}

function splitIntoGroups(entries: readonly ConversationEntry[]): Group[] {
  const groups: Group[] = []
  for (const entry of entries) {
    const key = timelineGroupKey(entry)
    const open = groups.at(-1)
    if (key !== undefined && open?.key === key) open.group.push(entry)
    else groups.push({ key, group: [entry] })
  }
  return groups
}

interface Section {
  rows: TimelineRow[]
  /** Tells how the run stands that the section belongs to. */
  lastOfRun?: ConversationEntry
}

const withoutPause = oncePer(({ runRetry, runRecovery, ...row }: TimelineRow): TimelineRow => row)

/** Why a run waits is told by the last of its rows. The question that it answers isn't one of them. */
function tellPausesOnce(sections: readonly Section[]): void {
  const told = new Set<string>()
  for (const { rows } of sections.toReversed()) {
    for (let index = rows.length - 1; index >= 0; index--) {
      const row = rows[index]!
      if (!row.runId || (!row.runRetry && !row.runRecovery)) continue
      const isLast = row.participantKind === 'agent' && !told.has(row.runId)
      if (isLast) told.add(row.runId)
      else rows[index] = withoutPause(row)
    }
  }
}

/**
 * Puts notices below the last rows of runs that have ended badly or are being stopped, each once, however often other rows
 * come between those of the run. Answers whether the stop of the given run is told.
 */
function tellEnds(
  sections: readonly Section[],
  entries: readonly ConversationEntry[],
  stoppingRunId: string | undefined,
): boolean {
  const recalled = new Set<string>()
  const told = new Set<string>()
  for (const { systemNotice, runId } of entries) {
    if (!runId) continue
    if (systemNotice === 'conversation.recalled') recalled.add(runId)
    if (systemNotice === 'run.interrupted' || systemNotice === 'run.failed') told.add(runId)
  }
  let isStopShown = false
  for (const { rows, lastOfRun } of sections.toReversed()) {
    const runId = lastOfRun?.runId
    if (!lastOfRun || !runId) continue
    const isStopping = runId === stoppingRunId && !isStopShown
    if (isStopping) isStopShown = true
    const notice = isStopping && rows.length > 0 ? 'run.cancelling' : !told.has(runId) && endNoticeOf(lastOfRun)
    if (!notice || (notice === 'run.interrupted' && recalled.has(runId))) continue
    rows.push(noticeRow(lastOfRun, notice))
    told.add(runId)
  }
  return isStopShown
}
