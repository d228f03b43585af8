import type { LocationQuery } from 'vue-router'
import { AGENT_CAPABILITIES } from '../../../domain/capabilities.ts'
import type { ConversationCreationOptions } from '../../../../agent-runtime/open-conversation/creation-options.ts'
import type { ExecutionParticipant } from '../../../../agent-runtime/open-conversation/execution-participant.ts'
import type { ConversationEntry } from '../../../domain/entry.ts'
import type { ActivityId } from '../../../domain/identifiers.ts'
import type { MissionGraphApproval } from '../../../projections/mission-graph.ts'
import { buildConversationPreviewAttachments, buildLandingPreviewAttachments } from './attachments.ts'
import { buildMissionPreviewEntries, buildMissionRunningPreviewEntries } from './mission-entries.ts'
import { buildMissionPreviewGraph, buildMissionRunningPreviewGraph } from './mission-graphs.ts'
import type { ConversationWorkbenchPreviewSource, PreviewScene } from './preview-source.ts'
import { buildTimelinePreviewEntries, type Translate } from './timeline-entries.ts'

/**
 * A preview with sample conversations. The query asks for one by `timeline_preview`, `mission_preview` or
 * `mission_running_preview`, each "1", for an approval by `approval_preview`, for a broken connection by
 * `connection_preview` ("offline", "error"), and for no files by `attachments_preview` "0".
 */
export function createSamplePreviewSource(translate: Translate): ConversationWorkbenchPreviewSource {
  const creation = previewCreation()
  return {
    sceneOf(query, { isNew }): PreviewScene {
      const isOn = (key: string) => query[key] === '1'
      const isRunning = isOn('mission_running_preview')
      const isMission = isRunning || isOn('mission_preview')
      const entries = entriesOf(query, translate)
      const missionApproval = isMission ? entries.map(planApprovalOf).find(Boolean) : undefined
      const syncState = { offline: 'offline', error: 'failed' }[String(query['connection_preview'])]
      const attachments = isNew ? buildLandingPreviewAttachments() : buildConversationPreviewAttachments()
      return {
        creation,
        entries,
        showsTimeline: isOn('timeline_preview'),
        ...(isMission && {
          missionGraph: isRunning ? buildMissionRunningPreviewGraph() : buildMissionPreviewGraph(),
        }),
        ...(missionApproval && { missionApproval }),
        ...(syncState && { syncState: syncState as 'offline' | 'failed' }),
        draft: isNew || isRunning ? '' : translate('desktop.vnext.conversation.preview.composerDraft'),
        attachments: query['attachments_preview'] === '0' ? [] : attachments,
      }
    },
  }
}

function entriesOf(query: LocationQuery, translate: Translate): ConversationEntry[] {
  if (query['timeline_preview'] === '1')
    return buildTimelinePreviewEntries(translate, query['approval_preview'] === '1')
  if (query['mission_running_preview'] === '1') return buildMissionRunningPreviewEntries()
  return query['mission_preview'] === '1' ? buildMissionPreviewEntries(translate) : []
}

function planApprovalOf(entry: ConversationEntry): MissionGraphApproval | undefined {
  const { kind, approvalStatus, approvalId, activityId, text, participantName, updatedAt } = entry
  if (kind !== 'approval' || approvalStatus !== 'pending' || !activityId) return undefined
  const frameId: ActivityId = activityId
  return {
    id: approvalId ?? entry.id,
    kind: 'mission_plan',
    activityId,
    frameId,
    missionId: activityId,
    status: 'pending',
    prompt: text,
    requestedByName: participantName,
    updatedAt,
  }
}

const PREVIEW_MODEL = 'Halden 2 Large'

export function buildPreviewExecutionParticipants(): ExecutionParticipant[] {
  return [
    {
      id: 'preview-agent',
      name: 'AI Assistant',
      role: 'agent',
      executionScopeKey: 'preview-agent',
      activityKind: 'chat',
      capabilities: AGENT_CAPABILITIES,
      active: true,
      model: PREVIEW_MODEL,
      runtimeExecutor: 'rust_agent_v1',
      enabledToolsets: ['filesystem', 'browser', 'terminal'],
      permission: 'approve_for_me',
    },
  ]
}

function previewCreation(): ConversationCreationOptions {
  const workspace = { id: 'preview-workspace', name: 'growth-site', path: '/growth-site', runtimeScopeId: 'preview' }
  return {
    workspaces: [{ ...workspace, removable: true }],
    participants: buildPreviewExecutionParticipants(),
    workspaceId: workspace.id,
    participantId: 'preview-agent',
    model: PREVIEW_MODEL,
    reasoningEffort: 'medium',
    permission: 'approve_for_me',
  }
}
