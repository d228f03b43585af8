/*
 * Holds the state and actions behind the model settings: loading, connecting, testing and
 * disconnecting providers, and adding, removing and adjusting their models. Changes go through one
 * shared operations.run, which hands back a failure or null, and for the two dialogs kept here
 * that result decides between closing and staying open with the reason. The sign-in composable
 * gets the same operations object, so its requests and the ones made here show in one busy list.
 */
import type { ManualModel } from '@quillstead/types/model-connections'
import { onMounted, ref, shallowRef } from 'vue'
import {
  modelConnectionService as service,
  type ModelConnectionSaveInput,
} from '../../../model-connections/model-connection-service.ts'
import type { ModelDescriptor, ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import { refreshVisionAuxModel } from '../../../model-connections/vision-aux-model.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { translate } from '../../../shell/text/translate.ts'
import { isLocalHttp } from './local-server.ts'
import {
  attempt,
  complain,
  createProviderOperations,
  describeFailure,
  notify,
  type Failure,
} from './provider-operations.ts'
import { tellAnswer } from './provider-state.ts'
import { useDefaultModel } from './use-default-model.ts'
import { useProviderOAuth } from './use-provider-oauth.ts'

/** What a dialog is about. It stays open with the reason when its change fails. */
export interface ProviderDialog {
  provider: ModelProviderDescriptor
  failure?: Failure
}

/** Everything that the user can do with providers and models in the settings. */
export function useModelsSettings() {
  const operations = createProviderOperations()
  const defaultModel = useDefaultModel()
  const oauth = useProviderOAuth(operations)
  const isLoading = ref(false)
  // Shallow, because settle compares providers by identity: a deep ref would hand back a reactive
  // proxy, which isn't === to the plain object put in.
  const connectionDialog = shallowRef<ProviderDialog | null>(null)
  const manualModelDialog = shallowRef<ProviderDialog | null>(null)

  onMounted(refresh)

  async function refresh() {
    isLoading.value = true
    // When one step fails, the later ones are skipped. isLoading is still cleared below, since
    // attempt hands a failure back rather than throwing it.
    await attempt('Failed to refresh model settings', async () => {
      await service.refresh()
      defaultModel.read()
      await refreshVisionAuxModel({ force: true })
    })
    isLoading.value = false
  }

  /** With what the user has connected it, else with what the provider takes first. */
  function open(
    provider: ModelProviderDescriptor,
    method = provider.credentialStatus.secretKind === 'oauth_bundle' ? 'oauth' : provider.authMethods[0],
  ) {
    // An empty authMethods leaves method undefined, which leads to the connection dialog. The
    // sign-in isn't awaited, as it shows its progress and closes its dialog by itself.
    if (method === 'oauth') void oauth.start(provider)
    else connectionDialog.value = { provider }
  }

  function addCustomEndpoint(template: ModelProviderDescriptor | undefined) {
    if (!template) return notify('error', 'desktop.settings.models.feedback.customTemplateUnavailable')
    // Named now, so that another try after a refused key changes the same connection.
    const connectionId = `custom:${crypto.randomUUID()}`
    // The copy gets its own id and drops the template mark, so saving it leaves the template
    // alone. A later save has to pass this very object, or settle won't find its dialog.
    connectionDialog.value = {
      provider: { ...template, connectionId, template: false, connected: false, enabled: true },
    }
  }

  // Shared by save and enable. The success message stands inside the action, so a rejected
  // service.save skips it and the caller receives the failure.
  const store = (input: ModelConnectionSaveInput) =>
    operations.run(input.provider.connectionId, 'Failed to save the model connection', async () => {
      await service.save(input)
      notify('success', 'desktop.settings.models.feedback.saved')
    })

  async function save(input: ModelConnectionSaveInput) {
    const failure = await store(input)
    settle(connectionDialog, input.provider, failure)
  }

  async function enable(provider: ModelProviderDescriptor) {
    // No dialog supplies an input here, so the permission for plain HTTP is derived from the
    // provider's address.
    const failure = await store({ provider, allowInsecureHttp: isLocalHttp(provider.baseUrl) })
    // Enabling starts from no dialog, so a failure opens one with the reason. With ??= a dialog
    // that is already open keeps its place.
    if (failure) connectionDialog.value ??= { provider, failure }
  }

  async function test(provider: ModelProviderDescriptor) {
    const ask = async () => {
      try {
        // validate can resolve without the connection being usable, so the order of the cases
        // matters: unreachable comes first, then a complaint from the provider, then a limited
        // check. Only what passes all three counts as ready, for example reachable with 12 models,
        // which reports a count of 12.
        const { answer, limited, models, reachable } = await service.validate(provider)
        if (!reachable) notify('warning', 'desktop.settings.models.failures.MODEL_CREDENTIAL_REQUIRED')
        else if (answer) complain(tellAnswer(answer))
        else if (limited) notify('warning', 'desktop.settings.models.feedback.validationLimited')
        else notify('success', 'desktop.settings.models.feedback.validationReady', { count: models.length })
      } finally {
        // A refused key shows in the list, too.
        await refresh()
      }
    }
    // Only a rejected validate or refresh reaches this callback; outcomes that validate resolves
    // with were told inside ask.
    await operations.run(provider.connectionId, 'Failed to validate the model connection', ask, (failure) =>
      complain(describeFailure(failure, provider)),
    )
  }

  const disconnect = (provider: ModelProviderDescriptor) =>
    clientFeedback.confirm({
      variant: 'danger',
      title: translate('desktop.settings.models.disconnect.title', { provider: provider.displayName }),
      content: translate('desktop.settings.models.disconnect.body'),
      okText: translate('desktop.settings.models.actions.disconnect'),
      // The service is called only from here, so dismissing the question changes nothing.
      onOk: () =>
        operations.run(provider.connectionId, 'Failed to disconnect the model provider', async () => {
          await service.disconnect(provider)
          notify('success', 'desktop.settings.models.feedback.disconnected')
        }),
    })

  async function addModel(provider: ModelProviderDescriptor, model: ManualModel) {
    const failure = await operations.run(provider.connectionId, 'Failed to add a manual model', async () => {
      await service.addManualModel(provider, model)
      notify('success', 'desktop.settings.models.feedback.modelAdded')
    })
    settle(manualModelDialog, provider, failure)
  }

  const removeModel = (provider: ModelProviderDescriptor, model: ModelDescriptor) =>
    clientFeedback.confirm({
      variant: 'danger',
      title: translate('desktop.settings.models.removeModel.title', { model: model.displayName }),
      content: translate('desktop.settings.models.removeModel.body'),
      okText: translate('desktop.settings.models.actions.remove'),
      onOk: () =>
        operations.run(provider.connectionId, 'Failed to remove a manual model', async () => {
          await service.removeManualModel(provider, model.selection.modelId)
          notify('success', 'desktop.settings.models.feedback.modelRemoved')
        }),
    })

  async function setVisibility(provider: ModelProviderDescriptor, model: ModelDescriptor, isVisible: boolean) {
    // Any running operation blocks the switch, even one for another provider. The call is then
    // dropped without a message, not queued.
    if (operations.busy.value.length > 0) return
    await operations.run(provider.connectionId, 'Failed to update model picker visibility', () =>
      service.setModelPickerVisibility(provider, model.selection.modelId, isVisible),
    )
  }

  /** Whatever else is known of the model stays known. */
  async function setSight(provider: ModelProviderDescriptor, model: ModelDescriptor, vision_enabled: boolean) {
    if (operations.busy.value.length > 0) return
    // addManualModel is given the whole description rather than a change to one field, so the
    // known values are read out and sent along with the new vision_enabled. The name goes back as
    // display_name, and reasoning_efforts is copied into a new array if there is one.
    const { id, name, context_window, reasoning_enabled, reasoning_efforts, default_reasoning_effort } =
      model.compatibilityModel
    await operations.run(provider.connectionId, 'Failed to update what a model understands', () =>
      service.addManualModel(provider, {
        id,
        display_name: name,
        context_window,
        vision_enabled,
        reasoning_enabled,
        reasoning_efforts: reasoning_efforts && [...reasoning_efforts],
        default_reasoning_effort,
      }),
    )
  }

  return {
    busy: operations.busy,
    defaultModel,
    oauth,
    isLoading,
    connectionDialog,
    manualModelDialog,
    refresh,
    open,
    addCustomEndpoint,
    save,
    enable,
    test,
    disconnect,
    addModel,
    removeModel,
    setVisibility,
    setSight,
  }
}

/** The user may have closed the dialog meanwhile, and opened another. */
function settle(
  dialog: { value: ProviderDialog | null },
  provider: ModelProviderDescriptor,
  failure: Failure | null,
): void {
  // A null failure makes the right side null, which closes the dialog. Otherwise a new object with
  // the same provider keeps it open, so the next try still matches by identity.
  if (dialog.value?.provider === provider) dialog.value = failure && { provider, failure }
}
