import type { Ref } from 'vue'
import {
  findCatalogModelForSelection,
  type ModelConfiguration,
  resolveConversationModelConfiguration,
} from '../../../agent-runtime/models/model-configuration.ts'
import { codedError } from '../../../agent-runtime/open-conversation/coded-error.ts'
import type { ConversationController } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import type { ModelCatalog } from '../../../model-connections/model-catalog.ts'
import type { ModelPreferenceStore } from '../../../model-connections/model-preferences.ts'
import { DEVICE_DIRECT, type ModelSelection, QUILLSTEAD_CLOUD } from '../../../model-connections/model-records.ts'
import { type AgentPermissionMode, normalizeAgentPermissionMode } from '../../../model-connections/permission-modes.ts'

export interface ComposerPreferenceInputs {
  controller: Readonly<Ref<ConversationController | undefined>>
  /** Of a new conversation. Replaced as a whole. */
  creation: Ref<ConversationCreationOptions | undefined>
  catalog: Pick<ModelCatalog, 'load' | 'snapshot'>
  preferences: ModelPreferenceStore
}

/** A change that belongs to the conversation that was on the screen when the user made it. */
export type PreferenceChange = () => Promise<void>

/** With which model the agent works, and how far it may go: for now, and for when the user comes back. */
export function useConversationComposerPreferences(inputs: ComposerPreferenceInputs) {
  const { controller, creation, catalog, preferences } = inputs

  /** Of two quick choices the later is made against what the earlier has left. */
  function configurationOf(target: ConversationController | undefined): ModelConfiguration | undefined {
    return target?.snapshot ?? creation.value
  }

  async function apply(target: ConversationController | undefined, wanted: ModelConfiguration): Promise<void> {
    const chosen = resolveConversationModelConfiguration(catalog.snapshot(), wanted)
    if (target) {
      target.setModelConfiguration(chosen)
      preferences.setConversation(target.id, { ...chosen, ...permissionOf(target.snapshot) })
    } else if (creation.value) {
      creation.value = { ...creation.value, modelSelection: undefined, reasoningEffort: undefined, ...chosen }
      const { preference, revision } = preferences.default()
      preferences.setDefault({ ...chosen, ...permissionOf(preference ?? {}) }, revision)
    }
  }

  return {
    modelSelection(modelSelection: ModelSelection): PreferenceChange {
      const target = controller.value
      return async () => {
        const { modelId: model, expectedRouteKind } = modelSelection
        if (![QUILLSTEAD_CLOUD, DEVICE_DIRECT].includes(expectedRouteKind)) {
          throw codedError(
            'MODEL_SELECTION_ROUTE_NOT_RELEASED',
            'This model route is not released for Desktop conversations',
          )
        }
        // Without an answer there are still the models from before.
        const models = await catalog.load().catch(() => catalog.snapshot())
        if (!findCatalogModelForSelection(models, { model, modelSelection })?.selectable) {
          throw codedError('MODEL_SELECTION_UNAVAILABLE', `Selected model is unavailable: ${model}`)
        }
        const reasoningEffort = configurationOf(target)?.reasoningEffort
        await apply(target, { model, modelSelection, ...(reasoningEffort && { reasoningEffort }) })
      }
    },

    reasoningEffort(effort: string): PreferenceChange {
      const target = controller.value
      return async () => {
        const current = configurationOf(target)
        if (!current) return
        const { model, modelSelection } = current
        const reasoningEffort = effort.trim()
        await apply(target, {
          model,
          ...(modelSelection && { modelSelection }),
          ...(reasoningEffort && { reasoningEffort }),
        })
      }
    },

    permission(permission: AgentPermissionMode): PreferenceChange {
      const target = controller.value
      return async () => {
        if (target) {
          target.setPermission(permission)
          const { model, modelSelection, reasoningEffort } = target.snapshot
          const shown = {
            model,
            ...(modelSelection && { modelSelection }),
            ...(reasoningEffort && { reasoningEffort }),
          }
          preferences.setConversation(target.id, { ...shown, ...preferences.conversation(target.id), permission })
        } else if (creation.value) {
          // It holds for this conversation only: nobody gives the agent more freedom for good by the way.
          creation.value = { ...creation.value, permission }
        }
      }
    },
  }
}

function permissionOf({ permission: text }: { permission?: string }): { permission?: AgentPermissionMode } {
  const permission = normalizeAgentPermissionMode(text)
  return permission ? { permission } : {}
}
