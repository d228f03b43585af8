import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { AGENT_CAPABILITIES } from '../../conversation/domain/capabilities.ts'
import type { ModelCatalog } from '../../model-connections/model-catalog.ts'
import type { ModelPreference, ModelPreferenceStore } from '../../model-connections/model-preferences.ts'
import {
  DEVICE_DIRECT,
  type ModelCatalogSnapshot,
  type ModelSelection,
  QUILLSTEAD_CLOUD,
} from '../../model-connections/model-records.ts'
import { sameModelSelection } from '../../model-connections/model-selection.ts'
import {
  DEFAULT_MODEL_ID,
  firstUsableModel,
  normalizeReasoningEffort,
} from '../../model-connections/model-vocabulary.ts'
import type { Logger } from '../../shell/diagnostics/logger.ts'
import { type ModelConfiguration, resolveConversationModelConfiguration } from '../models/model-configuration.ts'
import { codedError } from './coded-error.ts'
import type { ExecutionParticipant } from './execution-participant.ts'
import type { WorkbenchWorkspace, WorkbenchWorkspaces } from './workbench-workspaces.ts'

/** With what a new conversation would begin, and among what the user may choose. */
export interface ConversationCreationOptions extends ConversationCreationRequest {
  readonly workspaces: readonly WorkbenchWorkspace[]
  readonly participants: readonly ExecutionParticipant[]
}

export interface ConversationCreationRequest extends ModelConfiguration {
  readonly workspaceId: string
  readonly participantId: string
  readonly permission: string
}

export const DEFAULT_PERMISSION = 'approve_for_me'

/** Stands for the agent until a conversation has one. */
export const CREATION_PARTICIPANT: ExecutionParticipant = {
  id: 'desktop-agent',
  name: 'AI Assistant',
  role: 'agent',
  executionScopeKey: 'rust-runtime:new',
  activityKind: 'chat',
  capabilities: AGENT_CAPABILITIES,
  active: true,
  model: DEFAULT_MODEL_ID,
  runtimeExecutor: 'rust_agent_v1',
  enabledToolsets: [],
  permission: DEFAULT_PERMISSION,
}

export interface ModelChoicePorts {
  preferences: Pick<ModelPreferenceStore, 'default' | 'setDefault'>
  catalog: Pick<ModelCatalog, 'snapshot' | 'load'>
  logger: Pick<Logger, 'warn'>
}

export async function readCreationOptions(
  { workspaces, ...ports }: ModelChoicePorts & { workspaces: WorkbenchWorkspaces },
  { workspaceId }: { workspaceId?: string } = {},
): Promise<ConversationCreationOptions> {
  const offer = await workspaces.offer(workspaceId)
  const choice = await defaultModelChoice(ports)
  const participant = { ...CREATION_PARTICIPANT, ...choice }
  const { id: participantId, model, modelSelection, reasoningEffort, permission } = participant
  return withoutAbsent<ConversationCreationOptions>({
    workspaces: offer.workspaces,
    participants: [participant],
    workspaceId: offer.selected.id,
    participantId,
    model,
    modelSelection,
    reasoningEffort,
    permission,
  })
}

/** For conversations of which nobody has said anything else. */
export async function defaultModelChoice(
  ports: ModelChoicePorts,
): Promise<(ModelConfiguration & Pick<ModelPreference, 'permission'>) | undefined> {
  return chosenDefault(ports) ?? (await firstModel(ports))
}

/** Refuses what no conversation can be made of. Answers the model. */
export function checkCreationTarget(request: ConversationCreationRequest): string {
  const { workspaceId, participantId, modelSelection } = request
  if (!workspaceId.trim() || participantId !== CREATION_PARTICIPANT.id) {
    const message = 'Ordinary creation takes one workspace and the Agent Runtime target'
    throw codedError('LEGACY_CREATION_TARGET_DISABLED', message)
  }
  const model = (request.model || DEFAULT_MODEL_ID).trim()
  if (!model) throw codedError('MODEL_SELECTION_INVALID', 'Desktop model selection is empty')
  if (modelSelection && !isReleased(modelSelection, model)) {
    const message = 'Desktop model selection does not belong to the released Product model owner'
    throw codedError('MODEL_SELECTION_OWNER_MISMATCH', message)
  }
  return model
}

/** A choice as the catalog has it now. What isn't there may only not have been loaded, so it stays as it is. */
export function currentModelConfiguration(
  catalog: ModelCatalogSnapshot,
  { model, modelSelection, reasoningEffort: wantedEffort }: ModelConfiguration,
): ModelConfiguration {
  const reasoningEffort = normalizeReasoningEffort(wantedEffort)
  const stored = { model, ...(modelSelection && { modelSelection }), ...(reasoningEffort && { reasoningEffort }) }
  const current = resolveConversationModelConfiguration(catalog, stored)
  return catalog.models.some(({ selection }) => selection === current.modelSelection) ? current : stored
}

export function isSameConfiguration(one: ModelConfiguration, other: ModelConfiguration): boolean {
  return (
    one.model === other.model &&
    one.reasoningEffort === other.reasoningEffort &&
    sameModelSelection(one.modelSelection, other.modelSelection)
  )
}

/** What the user has chosen for new conversations. */
function chosenDefault({ preferences, catalog, logger }: ModelChoicePorts): ModelPreference | undefined {
  const { preference, revision } = preferences.default()
  if (!preference) return undefined
  const current = currentModelConfiguration(catalog.snapshot(), preference)
  const { permission } = preference
  const choice = { ...current, ...(permission && { permission }) }
  if (!isSameConfiguration(current, preference)) {
    try {
      preferences.setDefault(choice, revision)
    } catch (error) {
      // Another window has just changed it, or there is no room. The choice counts all the same.
      logger.warn('The default model could not be brought up to date', { error })
    }
  }
  return choice
}

/** As long as the user hasn't chosen, the settings show this one, too. */
async function firstModel({ catalog }: Pick<ModelChoicePorts, 'catalog'>): Promise<ModelConfiguration | undefined> {
  // Without an answer there may still be models from before.
  const selection = firstUsableModel(await catalog.load().catch(() => catalog.snapshot()))?.selection
  return selection && { model: selection.modelId, modelSelection: selection }
}

function isReleased({ expectedRouteKind, modelId, connectionId }: ModelSelection, model: string): boolean {
  if (modelId !== model) return false
  return expectedRouteKind === QUILLSTEAD_CLOUD || (expectedRouteKind === DEVICE_DIRECT && connectionId.trim() !== '')
}
