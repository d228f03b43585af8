/*
 * Checks which catalog entry a stored choice leads to, which models a list offers, and where a
 * list opens beside its panel. The choices are looked up in a real catalog loaded once from
 * scripted sources, and the expected entries are given by their place in it. The placement tests
 * need no catalog and work on plain rectangles.
 */
import { expect, test } from 'vitest'
import { placeFlyout } from './flyout-placement.ts'
import type { ChatModel, ModelSelection } from './model-records.ts'
import { normalizeModelSelection } from './model-selection.ts'
import { findPickedModel, pickableModels } from './picker-model.ts'
import { providerRow, scriptedCatalog } from './scripted-models.fixture.ts'

/**
 * The blanks around the alias are deliberate: an alias is trimmed before it is compared. Both
 * flags must be true for the model to count as the default.
 */
const cloudModel: ChatModel = { id: 'c', enabled: true, is_default: true, aliases: [' old-c '] }
const rows = [providerRow('halden', [{ id: 'h' }, { id: 'c' }], { connection_revision: 3 })]
/**
 * The cloud's models come first, so entry 0 is the cloud's `c`, 1 is `h` and 2 is the connection's
 * own `c`. The table below relies on this order.
 */
const { models } = await scriptedCatalog({ cloud: [cloudModel], rows }).load()

const cloud = (modelId: string) =>
  normalizeModelSelection({ schemaVersion: 1, expectedRouteKind: 'quillstead_cloud', modelId })
const direct = (modelId: string, connectionRevision?: number) =>
  normalizeModelSelection({
    schemaVersion: 1,
    expectedRouteKind: 'device_direct',
    connectionId: 'builtin:halden',
    providerId: 'halden',
    modelId,
    connectionRevision,
  })

// With a selection, the plain id is not consulted, hence "ignored". Revision 2 still finds `h`,
// saved at revision 3, through the comparison that leaves revisions out. `old-c` leads to entry 0
// only where the cloud may be meant, so the direct selection of that name finds nothing.
test.each<[string, ModelSelection | undefined, number | undefined]>([
  ['chat.balanced', undefined, 0],
  ['', undefined, 0],
  ['chat.balanced', cloud('chat.balanced'), 0],
  ['ignored', cloud('old-c'), 0],
  ['old-c', undefined, 0],
  [' h ', undefined, 1],
  ['ignored', direct('h', 3), 1],
  ['ignored', direct('h', 2), 1],
  ['ignored', direct('c'), 2],
  ['ignored', direct('old-c'), undefined],
  ['gone', undefined, undefined],
])('"%s" with %o is entry %s of the catalog', (model, modelSelection, index) => {
  // `toBe` asks for the very object in the list, not an equal copy.
  expect(findPickedModel(models, { model, modelSelection })).toBe(index === undefined ? undefined : models[index])
})

test('of two default models none is meant', async () => {
  const two = await scriptedCatalog({ cloud: [cloudModel, { ...cloudModel, id: 'd' }], rows }).load()
  expect(findPickedModel(two.models, { model: 'chat.balanced' })).toBeUndefined()
})

test('a list leaves out what is hidden, switched off or refused', async () => {
  // Each model but `c` fails for a different reason: switched off, refused by the filter, a filter
  // that throws, or hidden from pickers.
  const listed = await scriptedCatalog({
    cloud: [{ id: 'off', enabled: false }, { id: 'refused' }, { id: 'fault' }, { id: 'c' }],
    rows: [providerRow('halden', [{ id: 'hidden', picker_visible: false }])],
  }).load()
  const filter = ({ id }: ChatModel) => {
    if (id === 'fault') throw new Error('a fault of the filter')
    return id !== 'refused'
  }
  expect(pickableModels(listed.models, filter).map((model) => model.selection.modelId)).toEqual(['c'])
})

test('a list opens where there is room', () => {
  const window = { width: 1000, height: 800 }
  const panel = { left: 400, right: 632, top: 100, bottom: 230 }
  // Reaches 4 beyond the panel on the left and 60 on the right (692 - 632). These are the two
  // offsets expected below, depending on the side on which the list opens.
  const surroundings = { left: 396, right: 692, top: 96, bottom: 234 }
  const below = { side: 'end', anchor: 'top', maxHeight: 440, inlineOffset: 60 }
  expect(placeFlyout(panel, surroundings, window)).toEqual(below)
  expect(placeFlyout(panel, surroundings, window, true)).toEqual({ ...below, inlineOffset: 4 })
  expect(placeFlyout(panel, surroundings, { ...window, width: 900 })).toEqual({
    ...below,
    side: 'start',
    inlineOffset: 4,
  })

  const low = { ...panel, top: 500, bottom: 630 }
  expect(placeFlyout(low, low, window)).toMatchObject({ anchor: 'bottom', maxHeight: 440 })
  // `toMatchObject` checks only the members named. From a window height of 200 to one of 130 the
  // limit drops by just 20, from 140 to 120.
  expect(placeFlyout(panel, panel, { width: 1000, height: 200 })).toMatchObject({ anchor: 'bottom', maxHeight: 140 })
  expect(placeFlyout(panel, panel, { width: 1000, height: 130 })).toMatchObject({ maxHeight: 120 })
})
