/*
 * Drives the mounted models section as a user would, through labels, buttons and menus found in
 * the document, and checks what reaches the connection service, the toasts and the preference
 * store. Where a button isn't the point, tests emit the events of a child component instead.
 * Service calls are replaced in each test, often by promises that it settles by hand, so that it
 * can act while a change is still under way. Every helper flushes promises after its event, which
 * lets the section settle before the next step.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { modelConnectionService as service } from '../../../model-connections/model-connection-service.ts'
import { getModelPreferenceStore } from '../../../model-connections/model-preferences.ts'
import { endpointRow, endpointTemplateRow, providerRow } from '../../../model-connections/scripted-models.fixture.ts'
import ModelSettingsPopover from '../../../model-connections/ModelSettingsPopover.vue'
import { mountWithModels } from './models-section.fixture.ts'
import ModelProviderCard from './ModelProviderCard.vue'
import SettingsModelsSection from './SettingsModelsSection.vue'

// The helpers search the whole document, so what one test leaves in the body could be found by the
// next.
afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
  localStorage.clear()
})

/**
 * The three models differ on purpose: "large" has reasoning efforts that a choice can keep,
 * "small" has none, and "hand-made" is a manual one that can be removed. Tests take them from the
 * snapshot by position, so their order matters.
 */
const halden = providerRow('halden', [
  { id: 'large', reasoning_efforts: ['low', 'high'] },
  { id: 'small' },
  { id: 'hand-made', origin: 'manual' },
])

/**
 * Takes the first match in document order whose text contains the given text; an empty text
 * accepts the first element of that selector. It throws when there is none, so a test stops at the
 * missing element and not at a later null.
 */
function element<Kind extends HTMLElement = HTMLElement>(selector: string, text = ''): Kind {
  const found = [...document.querySelectorAll<Kind>(selector)].find((each) => each.textContent.includes(text))
  if (!found) throw new Error(`There is no ${selector} with "${text}"`)
  return found
}

async function press(text: string) {
  element('button', text).click()
  await flushPromises()
}

async function fill(label: string, text: string) {
  // The input is reached through the "for" of its label, so this also fails when a label points to
  // no input. Setting the value from a script fires no event, hence the one dispatched below.
  const input = document.getElementById(element<HTMLLabelElement>('label', label).htmlFor) as HTMLInputElement
  input.value = text
  input.dispatchEvent(new Event('input'))
  await flushPromises()
}

/** Of the first provider. */
async function chooseFromMenu(action: string) {
  element('article [aria-haspopup="menu"]').click()
  await flushPromises()
  element('[role="menuitem"]', action).click()
  await flushPromises()
}

async function submit() {
  // The event goes to the form itself, and it is cancelable so that a handler can prevent the
  // browser's own submission.
  element('form').dispatchEvent(new Event('submit', { cancelable: true }))
  await flushPromises()
}

test('after a refused key the dialog keeps what was typed, and the next try changes the same connection', async () => {
  await mountWithModels(SettingsModelsSection, [endpointTemplateRow()])
  // The refusal is used up by the first call that reaches the service. The submit without an
  // address must not get that far, so it is still there for the one with the wrong key.
  const save = vi.spyOn(service, 'save').mockRejectedValueOnce({ code: 'MODEL_CREDENTIAL_REJECTED' })
  await press('Add Custom Endpoint')
  await submit()
  expect([element('[role="alert"]').textContent, save.mock.calls.length]).toEqual([expect.stringMatching('address'), 0])

  await fill('Base URL', 'localhost:8080/v1')
  await fill('API Key', 'wrong')
  await submit()
  expect(element('[role="alert"]').textContent).toContain('Enter a valid API key')
  save.mockResolvedValueOnce({} as never)
  await fill('API Key', 'right')
  await submit()
  expect(document.querySelector('form')).toBeNull()

  // Both tries must carry the same connectionId, or the second would make another connection. The
  // id is "custom:" and a UUID: 32 hex digits and 4 hyphens make the 36 characters. Only the
  // secret may differ.
  const [first, second] = save.mock.calls.map(([input]) => input)
  expect(first!.provider.connectionId).toMatch(/^custom:[0-9a-f-]{36}$/)
  expect(second).toEqual({ ...first, secret: 'right' })
  expect(second).toMatchObject({ baseUrl: 'http://localhost:8080/v1', allowInsecureHttp: true })
})

test('a dialog that was closed while it saved stays closed', async () => {
  await mountWithModels(SettingsModelsSection, [endpointTemplateRow()])
  // Held open so that Cancel comes while the save is still running; the rejection afterwards must
  // not bring the form back.
  const answer = Promise.withResolvers<never>()
  vi.spyOn(service, 'save').mockReturnValue(answer.promise)
  await press('Add Custom Endpoint')
  await fill('Base URL', 'https://studio.test')
  await submit()
  await press('Cancel')
  answer.reject(new Error('late'))
  await flushPromises()
  expect(document.querySelector('form')).toBeNull()
})

test('a key that a test finds refused shows at once', async () => {
  const { script, notices } = await mountWithModels(SettingsModelsSection, [halden])
  // The rows change before the call rejects, as if the service had recorded the refusal. The card
  // can show "Credential invalid" only if the section reads the catalog again after a failed test.
  vi.spyOn(service, 'validate').mockImplementation(() => {
    script.rows = [{ ...halden, availability: 'credential_invalid' }]
    return Promise.reject(
      Object.assign(new Error('refused'), { code: 'MODEL_CREDENTIAL_REJECTED', details: { reason: '“Expired”' } }),
    )
  })
  await chooseFromMenu('Test connection')
  expect(element('article', 'halden').textContent).toContain('Credential invalid')
  expect(notices.at(-1)).toMatch(/API key\. “Expired”$/)

  // This failure has a code but no reason, so the toast is the translated text alone, without
  // words of the provider after it.
  vi.spyOn(service, 'validate').mockRejectedValue({ code: 'MODEL_PROVIDER_UNREACHABLE' })
  await chooseFromMenu('Test connection')
  expect(notices.at(-1)).toMatch('internet')
})

test('one change runs at a time, and models are not shown or hidden meanwhile', async () => {
  const { wrapper, catalog, questions } = await mountWithModels(SettingsModelsSection, [halden])
  const [large, , handMade] = catalog.snapshot().models
  const card = wrapper.getComponent(ModelProviderCard).vm
  // While this promise is pending, the removal holds the queue, and the disconnect that is
  // confirmed next has to wait behind it.
  const removal = Promise.withResolvers<never>()
  const remove = vi.spyOn(service, 'removeManualModel').mockReturnValue(removal.promise)
  const disconnect = vi.spyOn(service, 'disconnect').mockResolvedValue()
  const setVisibility = vi.spyOn(service, 'setModelPickerVisibility').mockResolvedValue({} as never)
  card.$emit('removeModel', handMade!)
  await chooseFromMenu('Disconnect')
  // Answers whatever has been asked so far and keeps the promises, since the disconnect can't
  // finish before the removal has.
  const answers = questions.map(({ onOk }) => onOk?.(() => {}))
  await flushPromises()
  card.$emit('modelVisibilityChange', { model: large!, visible: false })
  // The removal has begun, the disconnect is waiting, and the change of visibility hasn't reached
  // the service.
  expect([remove, disconnect, setVisibility].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0])

  // A failed change must not block those after it: attempt turns the error into a value, so the
  // queue goes on to the disconnect.
  removal.reject(new Error('offline'))
  await Promise.all(answers)
  expect(disconnect).toHaveBeenCalledTimes(1)
  card.$emit('modelVisibilityChange', { model: large!, visible: false })
  await flushPromises()
  expect(setVisibility).toHaveBeenCalledWith(expect.objectContaining({ providerId: 'halden' }), 'large', false)
})

test('whoever comes for it can say that a model understands images, and all else stays known', async () => {
  // Everything here must come back in the request that adds vision. The origin is left out of it,
  // so the test doesn't settle what becomes of that.
  const known = { id: 'gable', context_window: 5, reasoning_enabled: true, reasoning_efforts: ['low'] }
  const studio = endpointRow('studio', [{ ...known, origin: 'discovered' }])
  const { wrapper, catalog } = await mountWithModels(SettingsModelsSection, [halden, studio], { isForSight: true })
  // Reversed, the card of the studio comes first, which matches the last model of the snapshot,
  // "gable".
  const [card, other] = wrapper.findAllComponents(ModelProviderCard).toReversed()
  expect([card, other].map((each) => each!.findAll('.model-list').length)).toEqual([1, 1])
  const add = vi.spyOn(service, 'addManualModel').mockResolvedValue({} as never)
  card!.vm.$emit('modelSightChange', { model: catalog.snapshot().models.at(-1)!, sees: true })
  await flushPromises()
  expect(add.mock.calls[0]![1]).toMatchObject({ ...known, vision_enabled: true })
})

test('the default model keeps what else the user wants, and a conflict spoils one try only', async () => {
  const { wrapper, catalog } = await mountWithModels(SettingsModelsSection, [halden])
  const store = getModelPreferenceStore()
  const [large, small] = catalog.snapshot().models.map(({ selection }) => selection)
  const picker = wrapper.getComponent(ModelSettingsPopover)
  const choose = async (selection: typeof large) => {
    picker.vm.$emit('selection-change', selection!)
    await flushPromises()
    return store.default()
  }
  // Nothing is stored yet, so the picker shows the first usable model.
  expect(picker.props()).toMatchObject({ model: 'large', modelSelection: large })

  // Writes past the section, as another window would: the store moves to revision 1 while the
  // section still holds 0. Its next save is therefore refused, and "large" stays.
  store.setDefault({ model: 'large', reasoningEffort: 'high', permission: 'full_access' }, 0)
  expect(await choose(small)).toMatchObject({ preference: { model: 'large' }, revision: 1 })
  // After the refusal the section has read revision 1, so this save succeeds and makes it 2. The
  // effort "high" survives because "large" offers it.
  expect(await choose(large)).toMatchObject({ preference: { modelSelection: large, reasoningEffort: 'high' } })
  // "small" has no efforts, so the effort goes while the permission stays, and the revision
  // becomes 3.
  expect(await choose(small)).toEqual({
    preference: { model: 'small', modelSelection: small, permission: 'full_access' },
    revision: 3,
  })
})
