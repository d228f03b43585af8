/*
 * Checks what the decoders of growth settings, policies, profiles and dream requests accept and
 * refuse. Most cases start from a valid record and change a little of it, so that a refusal can be
 * put down to that change. Refusals have to be a GrowthContractError; an unknown time zone has its
 * own subclass. Strict timestamps are tested at the end.
 */
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { expect, test } from 'vitest'
import { GrowthContractError, GrowthTimeZoneError } from './growth-errors.ts'
import {
  decodeGrowthEffectivePolicy,
  decodeGrowthProfile,
  decodeGrowthSettings,
  decodeManualDreamRequest,
  unavailablePolicy,
} from './growth-profile.ts'
import { growthProfile, growthSettings, MODEL } from './growth.fixture.ts'
import { validateStrictTimestamp } from './strict-timestamp.ts'

const OTHER_ID = '11111111-1111-4111-8111-111111111111'

// The two modes differ: `update` refuses a quiet period of 1799 seconds, while `snapshot` takes 60
// and refuses 59. An unknown field fails an `update` but not a `snapshot`. A quiet period longer
// than the maximum wait is refused until the mode is `daily`. Explicit model selection and a model
// id are accepted only together.
test.each<[change: object, mode: 'snapshot' | 'update', isAccepted: boolean]>([
  [{}, 'update', true],
  [{ quiet_period_seconds: 1799 }, 'update', false],
  [{ quiet_period_seconds: 60 }, 'snapshot', true],
  [{ quiet_period_seconds: 59 }, 'snapshot', false],
  [{ quiet_period_seconds: 7200, max_wait_seconds: 3600 }, 'update', false],
  [{ quiet_period_seconds: 7200, max_wait_seconds: 3600, schedule_mode: 'daily' }, 'update', true],
  [{ model_selection_mode: 'explicit' }, 'update', false],
  [{ model_entry_id: MODEL.id }, 'update', false],
  [{ model_selection_mode: 'explicit', model_entry_id: MODEL.id }, 'update', true],
  [{ another: 1 }, 'update', false],
  [{ another: 1 }, 'snapshot', true],
  [{ min_source_runs: 1.5 }, 'snapshot', false],
])('settings with %j as %s', (change, mode, isAccepted) => {
  const decode = () => decodeGrowthSettings({ ...growthSettings(), ...change }, mode)
  // Thirteen keys are expected even for the snapshot with the extra field.
  if (isAccepted) expect(Object.keys(decode())).toHaveLength(13)
  else expect(decode).toThrow(GrowthContractError)
})

test('an unknown time zone is told apart, and a missing field refused', () => {
  expect(() => decodeGrowthSettings(growthSettings({ timezone: 'Mars/Base' }))).toThrow(GrowthTimeZoneError)
  const { timezone: _, ...incomplete } = growthSettings()
  // Both checks are needed: GrowthTimeZoneError extends GrowthContractError, so the second alone
  // would also pass if a missing zone were reported as an unknown one.
  expect(() => decodeGrowthSettings(incomplete, 'update')).not.toThrow(GrowthTimeZoneError)
  expect(() => decodeGrowthSettings(incomplete, 'update')).toThrow(GrowthContractError)
})

test('a policy agrees with the settings that it follows from', () => {
  const { effective_policy: resolved } = growthProfile()
  const explicit = growthSettings({ model_selection_mode: 'explicit', model_entry_id: OTHER_ID })
  const strict = { ...explicit, fallback_policy: 'strict' as const }
  const fallback = { ...resolved, model_resolution: 'recommended_fallback' }
  expect(decodeGrowthEffectivePolicy(fallback, explicit)).toEqual(fallback)
  // The same fallback policy that was accepted above fails once the settings are `strict` or don't
  // select a model explicitly. An unavailable policy may not carry a resolved model.
  for (const [policy, settings] of [
    [fallback, strict],
    [{ ...resolved, model_resolution: 'explicit' }, explicit],
    [fallback, growthSettings()],
    [{ ...unavailablePolicy('authority_unavailable'), resolved_model: MODEL }, growthSettings()],
  ] as const) {
    expect(() => decodeGrowthEffectivePolicy(policy, settings)).toThrow(GrowthContractError)
  }
})

test('a profile is either the default or the user’s, and of the agent that was asked about', () => {
  const profile = growthProfile()
  expect(decodeGrowthProfile(profile, DEFAULT_AGENT_ID)).toEqual(profile)
  // These five values go together in a default profile; the first change below breaks the set by
  // raising the revision alone.
  const byDefault = { profile_id: null, revision: 0, source: 'default', created_at: null, updated_at: null }
  expect(decodeGrowthProfile({ ...profile, ...byDefault }, DEFAULT_AGENT_ID)).toMatchObject(byDefault)
  for (const change of [
    { ...byDefault, revision: 1 },
    { updated_at: '2025-01-01T00:00:00Z' },
    { manual_request_generation: 1 },
    { selected_model: MODEL },
    { target_agent_id: OTHER_ID },
  ]) {
    expect(() => decodeGrowthProfile({ ...profile, ...change }, DEFAULT_AGENT_ID)).toThrow(GrowthContractError)
  }
})

test('a request for a dream is for the device that was asked', () => {
  const home = { kind: 'device', deviceId: 'd' }
  const receipt = {
    request_id: OTHER_ID,
    generation: 1,
    profile_revision: 1,
    requested_at: '2026-01-01T00:00:00Z',
    expires_at: '2026-01-02T00:00:00Z',
    execution_home_kind: 'device',
    device_id: 'd',
  }
  expect(decodeManualDreamRequest(receipt, home)).toMatchObject({ requestId: OTHER_ID, generation: 1 })
  // An expiry equal to the request time is refused, so it has to be later. Generation 0 is refused
  // as well, and so is device `e` when the home names `d`.
  for (const change of [{ expires_at: receipt.requested_at }, { generation: 0 }, { device_id: 'e' }]) {
    expect(() => decodeManualDreamRequest({ ...receipt, ...change }, home)).toThrow(GrowthContractError)
  }
})

// Leap days follow the Gregorian rule: 2000 divides by 400 and has one, 1900 doesn't. Six
// fractional digits pass and seven fail; the offset is required, with an upper-case `Z` or at most
// 23:59.
test.each([
  ['2024-02-29T00:00:00Z', true],
  ['2000-02-29T00:00:00.123456+23:59', true],
  ['2023-02-29T00:00:00Z', false],
  ['1900-02-29T00:00:00Z', false],
  ['2024-01-01T24:00:00Z', false],
  ['2024-01-01T00:00:00.1234567Z', false],
  ['2024-01-01T00:00:00z', false],
  ['2024-01-01T00:00:00', false],
  ['2024-01-01T00:00:00+24:00', false],
  ['2024-01-01T00:00:00+01:60', false],
])('%s as a strict time: %s', (text, isAccepted) => {
  // An accepted time comes back as the same text, neither shortened nor converted to UTC.
  if (isAccepted) expect(validateStrictTimestamp(text)).toBe(text)
  else expect(() => validateStrictTimestamp(text)).toThrow(GrowthContractError)
})
