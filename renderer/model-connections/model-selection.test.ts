/*
 * Pins down how stored selections are read and compared. The first tests feed loosely spelled or
 * faulty records through the normaliser and compare the whole result, so a member too many fails
 * as well as one missing. The last compares pairs of selections, which are normalised on the way.
 */
import { expect, test } from 'vitest'
import { normalizeModelSelection, sameModelSelection } from './model-selection.ts'

/**
 * Already in normal form and without the two optional members, so it serves both as input and as
 * the expected result.
 */
const direct = {
  schemaVersion: 1,
  expectedRouteKind: 'device_direct',
  connectionId: 'custom:1',
  providerId: 'custom',
  modelId: 'm',
} as const

test('a model of the cloud has one form, whatever spelling and connection it came with', () => {
  const stored = {
    schema_version: '1',
    expected_route_kind: ' quillstead_cloud ',
    model_id: ' m ',
    connection_id: 'x',
    connection_revision: 7,
  }
  // The revision 7 has to be valid even though it gives way to 0, and without a catalog id the
  // trimmed model id fills in.
  expect(normalizeModelSelection(stored)).toEqual({
    schemaVersion: 1,
    expectedRouteKind: 'quillstead_cloud',
    connectionId: 'quillstead-cloud',
    providerId: 'quillstead-cloud',
    modelId: 'm',
    catalogModelId: 'm',
    connectionRevision: 0,
  })
})

test('another selection keeps what it was given, and nothing more', () => {
  // The camelCase spelling wins over `model_id`, and a catalog id of blanks is left out rather
  // than kept as empty text.
  expect(normalizeModelSelection({ ...direct, model_id: 'other', catalog_model_id: ' ', note: 1 })).toEqual(direct)
  const full = { ...direct, catalogModelId: 'c', connectionRevision: 3 }
  expect(normalizeModelSelection({ ...full, connectionRevision: '3' })).toEqual(full)
})

// A string given to `toThrow` need only occur in the message, so the member's name is enough. The
// cloud row with revision -1 fails because the revision is read before the route is looked at.
test.each([
  [null, 'Unsupported model selection schema'],
  [{ ...direct, schemaVersion: 2 }, 'Unsupported model selection schema'],
  [{ ...direct, connectionRevision: 1.5 }, 'connectionRevision must be a non-negative integer'],
  [
    { ...direct, expectedRouteKind: 'quillstead_cloud', connectionRevision: -1 },
    'connectionRevision must be a non-negative integer',
  ],
  [{ ...direct, expectedRouteKind: undefined }, 'expectedRouteKind'],
  [{ ...direct, modelId: ' ' }, 'modelId'],
  [{ ...direct, connectionId: '' }, 'connectionId'],
  [{ ...direct, providerId: 5 }, 'providerId'],
])('%o is no selection', (value, message) => {
  expect(() => normalizeModelSelection(value)).toThrow(message)
})

test('selections are the same when route, model and revision are', () => {
  const third = { ...direct, connectionRevision: 3 }
  expect(sameModelSelection(third, { ...third, catalogModelId: '' })).toBe(true)
  expect(sameModelSelection(third, { ...direct, connectionRevision: 4 })).toBe(false)
  // A missing revision compares as -1, which no valid revision can be, so 3 and none differ.
  expect(sameModelSelection(third, direct)).toBe(false)
  expect(sameModelSelection(null, null)).toBe(true)
  expect(sameModelSelection(null, undefined)).toBe(false)
  expect(sameModelSelection(direct, null)).toBe(false)
})
