/*
 * Drives useVisionChoice inside a mounted component against a scripted catalog. The first half
 * checks which models are offered and how a change of connection affects the draft; the second
 * empties the catalog and clears the stored choice.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { defineComponent } from 'vue'
import { modelConnectionService as service } from '../../../model-connections/model-connection-service.ts'
import { providerRow } from '../../../model-connections/scripted-models.fixture.ts'
import { useModelCatalog } from '../../../model-connections/use-model-catalog.ts'
import { refreshVisionAuxModel } from '../../../model-connections/vision-aux-model.ts'
import { mountWithModels } from './models-section.fixture.ts'
import { useVisionChoice } from './use-vision-choice.ts'

afterEach(() => vi.restoreAllMocks())

test('only models that see are offered, and a choice whose provider is gone can be cleared', async () => {
  let choice!: ReturnType<typeof useVisionChoice>
  const component = defineComponent(() => {
    const { snapshot } = useModelCatalog()
    // A getter, so that the computed values read the current snapshot each time; a plain property
    // would keep the providers from setup.
    choice = useVisionChoice({
      get providers() {
        return snapshot.value.providers
      },
      modelsOf: (id) => snapshot.value.models.filter(({ selection }) => selection.connectionId === id),
    })
    return () => null
  })
  const seeing = { id: 'seeing', vision_enabled: true }
  const { catalog, script } = await mountWithModels(component, [
    providerRow('halden', [{ id: 'blind' }, seeing, { ...seeing, id: 'far-sighted' }]),
    providerRow('tern', [{ id: 'blind' }]),
  ])
  // The catalog comes before the stored choice, because the reset looks up the stored connection
  // among the providers known at that moment.
  await catalog.refresh()
  vi.mocked(service.visionAuxModel).mockResolvedValue({ connection_id: 'builtin:halden', model_id: 'far-sighted' })
  await refreshVisionAuxModel({ force: true })
  await flushPromises()
  const state = () => [choice.connectionId.value, choice.modelId.value, choice.canSave.value]
  expect(state()).toEqual(['builtin:halden', 'far-sighted', false])
  expect(choice.models.value.map(({ value }) => value)).toEqual(['seeing', 'far-sighted'])
  choice.chooseConnection('builtin:tern')
  // This provider's one model can't see, so the draft has a connection but no model and can't be
  // saved.
  expect(state()).toEqual(['builtin:tern', '', false])

  script.rows = []
  await catalog.refresh()
  await refreshVisionAuxModel({ force: true })
  await flushPromises()
  // The provider is gone, so the draft is empty, yet it can be saved because the stored choice
  // still names that provider.
  expect([choice.isUnavailable.value, ...state()]).toEqual([true, '', '', true])
  const store = vi.spyOn(service, 'setVisionAuxModel').mockResolvedValue(null)
  await choice.save()
  expect(store).toHaveBeenCalledWith(null)
  // With null stored, the empty draft equals the stored choice again.
  expect(choice.canSave.value).toBe(false)
})
