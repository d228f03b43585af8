import type { ConversationEntry } from '../../../domain/entry.ts'
import { ActivityId, ApprovalId, RunId } from '../../../domain/identifiers.ts'
import { previewEntry, type Translate } from './timeline-entries.ts'

/** Somebody has asked for the work of a team, and is asked about its plan. */
export function buildMissionPreviewEntries(translate: Translate): ConversationEntry[] {
  const say = (key: 'request' | 'launchSummary' | 'response' | 'approvalPrompt') =>
    translate(`desktop.vnext.conversation.missionPreview.${key}`)
  const mission = {
    runId: RunId('preview-mission-run'),
    runStatus: 'waiting_approval',
    activityId: ActivityId('preview-mission'),
    activityKind: 'mission',
  } as const
  return [
    previewEntry('preview-mission-user', 'message', -90, {
      text: say('request'),
      participantName: translate('desktop.vnext.conversation.preview.user'),
      participantKind: 'user',
    }),
    previewEntry('preview-mission-launch', 'tool', -60, {
      ...mission,
      text: say('launchSummary'),
      tool: { name: 'mission_launch', toolCallId: 'preview-mission-launch', summary: say('launchSummary') },
    }),
    previewEntry('preview-mission-response', 'message', -50, { ...mission, text: say('response') }),
    previewEntry('preview-mission-approval', 'approval', -45, {
      ...mission,
      status: 'pending',
      text: say('approvalPrompt'),
      approvalId: ApprovalId('preview-mission-plan-approval'),
      approvalStatus: 'pending',
      approvalChoices: ['once', 'deny'],
      approvalExpiresAt: Date.now() + 272_000,
    }),
  ]
}

const RUNNING_SINCE = Date.UTC(2026, 6, 18, 1, 37, 14)

/** The team is at work. */
export function buildMissionRunningPreviewEntries(): ConversationEntry[] {
  const base = RUNNING_SINCE
  const part = (name: string, runStatus: 'completed' | 'running') =>
    ({
      base,
      activityId: ActivityId(`preview-${name}`),
      activityKind: name === 'mission' ? 'mission' : 'delegation',
      runId: RunId(`preview-${name}-run`),
      runStatus,
    }) as const
  const patch = (id: string, path: string, added: number, removed: number) => {
    const inlineDiff = sampleDiff(path, 'Before', 'After', added, removed)
    return { text: inlineDiff, tool: { name: 'apply_patch', toolCallId: id, detail: path, inlineDiff } }
  }
  const [copy, frontend, data, mission] = [
    part('copy', 'completed'),
    part('frontend', 'running'),
    part('data', 'running'),
    part('mission', 'running'),
  ]
  return [
    previewEntry('preview-running-approved', 'system', 0, {
      base,
      text: 'The plan is approved.',
      participantKind: 'system',
      activityId: mission.activityId,
    }),
    previewEntry('preview-running-copy', 'message', 8, { ...copy, text: 'The copy is ready in two lengths.' }),
    previewEntry('preview-running-copy-patch', 'tool', 180, {
      ...copy,
      ...patch('preview-running-copy-patch', 'content/home.md', 12, 4),
      updatedAt: base + 200_000,
    }),
    previewEntry('preview-running-frontend', 'message', 35, {
      ...frontend,
      status: 'streaming',
      text: 'Building the sections in the order of the copy.',
    }),
    previewEntry('preview-running-frontend-read', 'tool', 120, {
      ...frontend,
      tool: { name: 'read_file', toolCallId: 'preview-running-frontend-read', detail: 'content/home.md' },
    }),
    previewEntry('preview-running-frontend-patch', 'tool', 170, {
      ...frontend,
      ...patch('preview-running-frontend-patch', 'src/pages/home.ts', 9, 6),
      status: 'streaming',
      updatedAt: base + 196_000,
    }),
    previewEntry('preview-running-data', 'status', 110, {
      ...data,
      status: 'streaming',
      text: 'Collecting this year’s figures',
      updatedAt: base + 175_000,
    }),
    previewEntry('preview-running-mission', 'message', 226, { ...mission, text: 'Two of five parts are under way.' }),
    previewEntry('preview-running-activity', 'activity', 226, { ...mission, status: 'streaming' }),
  ]
}

/** A change of that size, in git's form. */
function sampleDiff(path: string, before: string, after: string, added: number, removed: number): string {
  const rows = (sign: string, text: string, count: number) =>
    Array.from({ length: count }, (_, index) => `${sign}${text} ${index + 1}`)
  return [
    `diff --git a/${path} b/${path}`,
    `--- a/${path}`,
    `+++ b/${path}`,
    `@@ -1,${removed} +1,${added} @@`,
    ...rows('-', before, removed),
    ...rows('+', after, added),
  ].join('\n')
}
