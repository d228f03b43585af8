/*
 * Takes unknown JSON apart member by member and rebuilds it as frozen settings, policies, models,
 * profiles and manual requests. The decoders build new objects from the members they name, so
 * additional members never reach a result. They rely on the small helpers at the end, which return
 * a value of the right type or throw. A profile decodes its settings first, because its effective
 * policy and selected model are then checked against them. A time zone that Intl refuses has an
 * error of its own, apart from the general contract error.
 */
import { isJsonObject, type JsonObject, type Untested } from '@quillstead/types/json-object'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import { MIN_DREAM_SPACING_MINUTES } from './dream-spacing.ts'
import { contractError, GrowthTimeZoneError } from './growth-errors.ts'
import { validateStrictTimestamp } from './strict-timestamp.ts'

/** How the user wants the agent to dream: to look back on finished work for what is worth keeping. */
export interface GrowthSettings {
  readonly automatic_dream_enabled: boolean
  readonly schedule_mode: 'adaptive' | 'daily' | 'weekly'
  /**
   * A zone name that Intl.DateTimeFormat accepts, of at most 64 characters, kept in the spelling
   * it came in.
   */
  readonly timezone: string
  /** Minutes after midnight. */
  readonly preferred_local_minute: number
  /** From Monday, 1, to Sunday, 7. */
  readonly preferred_weekday: number
  readonly min_source_runs: number
  /**
   * At most seven days. The lower bound depends on the decoding mode: 60 seconds for a snapshot,
   * MIN_DREAM_SPACING_MINUTES for an update.
   */
  readonly quiet_period_seconds: number
  /**
   * From one hour to 30 days, and in adaptive mode no shorter than the quiet period.
   */
  readonly max_wait_seconds: number
  readonly max_jobs_per_day: number
  readonly reasoning_effort: 'low' | 'medium' | 'high'
  readonly model_selection_mode: 'recommended' | 'explicit'
  /** Set exactly for an explicit choice. */
  readonly model_entry_id: string | null
  /**
   * Decides whether an explicit choice may resolve to "recommended_fallback"; "strict" admits the
   * chosen model alone.
   */
  readonly fallback_policy: 'fallback_to_recommended' | 'strict'
}

/** A model that may dream. */
export interface GrowthModelEntry {
  readonly id: string
  readonly display_name: string
  readonly provider_name: string
}

/** What follows from the settings at this moment. */
export type GrowthEffectivePolicy =
  | {
      readonly state: 'unavailable'
      readonly reason_code: 'authority_policy_unavailable' | 'authority_unavailable' | 'model_or_policy_invalid'
      readonly policy_ref: null
      readonly policy_valid_until: null
      readonly model_resolution: null
      readonly resolved_model: null
    }
  | {
      readonly state: 'resolved'
      readonly reason_code: null
      readonly policy_ref: string
      readonly policy_valid_until: string | null
      readonly model_resolution: 'recommended' | 'explicit' | 'recommended_fallback'
      readonly resolved_model: GrowthModelEntry
    }

export interface GrowthProfile {
  readonly profile_id: string | null
  readonly target_agent_id: string
  /**
   * 0 for a default profile, above 0 for one that the user has saved.
   */
  readonly revision: number
  /** "default" until the user has saved one. */
  readonly source: 'default' | 'user'
  readonly settings: GrowthSettings
  /** How many dreams the user has asked for. */
  readonly manual_request_generation: number
  /**
   * Null exactly as long as manual_request_generation is 0.
   */
  readonly manual_requested_at: string | null
  /**
   * If set, it has the id in settings.model_entry_id, so it is null for a recommended choice. An
   * explicit choice may leave it null too.
   */
  readonly selected_model: GrowthModelEntry | null
  readonly effective_policy: GrowthEffectivePolicy
  readonly created_at: string | null
  readonly updated_at: string | null
}

/** The receipt for a dream that the user has asked for. */
export interface ManualDreamRequest {
  readonly requestId: string
  readonly generation: number
  readonly profileRevision: number
  readonly requestedAt: string
  readonly expiresAt: string
}

/** Who is to dream. */
export interface ExecutionHome {
  kind: string
  deviceId: string
}

/** "snapshot" is what was saved once, "update" what is about to be. */
export function decodeGrowthSettings(value: unknown, mode: 'snapshot' | 'update' = 'snapshot'): GrowthSettings {
  // Types don't hold at run time: without this check an unknown mode would count as a snapshot and
  // get its looser rules.
  if (mode !== 'snapshot' && mode !== 'update') throw contractError()
  const given: Untested<GrowthSettings> = requireMembers(value)
  const isUpdate = mode === 'update'
  // The count and the decoding below work together to refuse unknown members in an update. If
  // schedule_mode is misspelled, there are still 13 members, but wordOf then gets undefined and
  // throws. A snapshot may carry more members, which are dropped.
  if (isUpdate && Object.keys(given).length !== SETTINGS_FIELDS) throw contractError()
  const settings: GrowthSettings = {
    automatic_dream_enabled: booleanOf(given.automatic_dream_enabled),
    schedule_mode: wordOf(given.schedule_mode, 'adaptive', 'daily', 'weekly'),
    timezone: timeZoneOf(given.timezone),
    preferred_local_minute: integerOf(given.preferred_local_minute, 0, 1439),
    preferred_weekday: integerOf(given.preferred_weekday, 1, 7),
    min_source_runs: integerOf(given.min_source_runs, 1, 100),
    quiet_period_seconds: integerOf(
      given.quiet_period_seconds,
      isUpdate ? MIN_DREAM_SPACING_MINUTES * 60 : 60,
      604_800,
    ),
    max_wait_seconds: integerOf(given.max_wait_seconds, 3600, 2_592_000),
    max_jobs_per_day: integerOf(given.max_jobs_per_day, 1, 24),
    reasoning_effort: wordOf(given.reasoning_effort, 'low', 'medium', 'high'),
    model_selection_mode: wordOf(given.model_selection_mode, 'recommended', 'explicit'),
    model_entry_id: orNull(given.model_entry_id, identifierOf),
    fallback_policy: wordOf(given.fallback_policy, 'fallback_to_recommended', 'strict'),
  }
  const { schedule_mode, max_wait_seconds, quiet_period_seconds, model_selection_mode, model_entry_id } = settings
  // Works in both directions: an explicit choice without an id fails, and so does a recommended
  // one that still carries an id.
  insist((model_selection_mode === 'explicit') === (model_entry_id !== null))
  // A snapshot with a quiet period of 7200 and a maximum wait of 3600 fails in adaptive mode, but
  // passes for "daily" or "weekly".
  insist(schedule_mode !== 'adaptive' || max_wait_seconds >= quiet_period_seconds)
  return Object.freeze(settings)
}

/** It has to agree with the settings that it follows from. */
export function decodeGrowthEffectivePolicy(value: unknown, settings: GrowthSettings): GrowthEffectivePolicy {
  const given: Untested<GrowthEffectivePolicy> = requireMembers(value)
  const { policy_ref, policy_valid_until, model_resolution, resolved_model } = given
  if (wordOf(given.state, 'unavailable', 'resolved') === 'unavailable') {
    // A missing member is undefined rather than null, so it is refused as well.
    insist([policy_ref, policy_valid_until, model_resolution, resolved_model].every((member) => member === null))
    const reason_code = wordOf(
      given.reason_code,
      'authority_policy_unavailable',
      'authority_unavailable',
      'model_or_policy_invalid',
    )
    return unavailablePolicy(reason_code)
  }
  insist(given.reason_code === null)
  const resolution = wordOf(model_resolution, 'recommended', 'explicit', 'recommended_fallback')
  const model = decodeGrowthModelEntry(resolved_model)
  // Suppose the user chose model A explicitly. "explicit" must then resolve to A,
  // "recommended_fallback" may name another model but needs the fallback policy, and plain
  // "recommended" is refused. With a recommended choice, only "recommended" agrees.
  const isAgreed =
    settings.model_selection_mode === 'recommended'
      ? resolution === 'recommended'
      : resolution === 'explicit'
        ? model.id === settings.model_entry_id
        : resolution === 'recommended_fallback' && settings.fallback_policy === 'fallback_to_recommended'
  insist(isAgreed)
  // policy_valid_until is checked for its form, not against the clock, so a policy that has run
  // out still decodes.
  return Object.freeze({
    state: 'resolved',
    reason_code: null,
    policy_ref: requireText(policy_ref),
    policy_valid_until: orNull(policy_valid_until, validateStrictTimestamp),
    model_resolution: resolution,
    resolved_model: model,
  })
}

export function unavailablePolicy(
  reason_code: Extract<GrowthEffectivePolicy, { state: 'unavailable' }>['reason_code'],
): GrowthEffectivePolicy {
  return Object.freeze({
    state: 'unavailable',
    reason_code,
    policy_ref: null,
    policy_valid_until: null,
    model_resolution: null,
    resolved_model: null,
  })
}

export function decodeGrowthModelEntry(value: unknown): GrowthModelEntry {
  const given: Untested<GrowthModelEntry> = requireMembers(value)
  return Object.freeze({
    id: identifierOf(given.id),
    display_name: requireText(given.display_name),
    provider_name: requireText(given.provider_name),
  })
}

/** Of the agent that was asked about, and no other. */
export function decodeGrowthProfile(value: unknown, agentId: string): GrowthProfile {
  const given: Untested<GrowthProfile> = requireMembers(value)
  // Decoded as a snapshot, so saved quiet periods below the minimum for updates can still be read.
  const settings = decodeGrowthSettings(given.settings)
  const profile: GrowthProfile = {
    profile_id: orNull(given.profile_id, identifierOf),
    target_agent_id: identifierOf(given.target_agent_id),
    revision: integerOf(given.revision, 0),
    source: wordOf(given.source, 'default', 'user'),
    settings,
    manual_request_generation: integerOf(given.manual_request_generation, 0),
    manual_requested_at: orNull(given.manual_requested_at, validateStrictTimestamp),
    selected_model: orNull(given.selected_model, decodeGrowthModelEntry),
    effective_policy: decodeGrowthEffectivePolicy(given.effective_policy, settings),
    created_at: orNull(given.created_at, validateStrictTimestamp),
    updated_at: orNull(given.updated_at, validateStrictTimestamp),
  }
  const { profile_id, revision, created_at, updated_at, manual_request_generation, selected_model } = profile
  // agentId goes through identifierOf too: a malformed one throws instead of merely failing to
  // match.
  insist(profile.target_agent_id === identifierOf(agentId))
  insist((manual_request_generation === 0) === (profile.manual_requested_at === null))
  insist(selected_model === null || selected_model.id === settings.model_entry_id)
  if (profile.source === 'default') {
    // A default profile has never been saved, so it can have no id, revision or times, nor a
    // manual request or an explicit model.
    insist(profile_id === null && revision === 0 && created_at === null && updated_at === null)
    insist(manual_request_generation === 0 && settings.model_selection_mode === 'recommended')
  } else {
    insist(profile_id !== null && revision > 0 && created_at !== null && updated_at !== null)
    // Compared as instants, because offsets may differ: 2026-01-01T01:00:00+02:00 sorts after
    // 2025-12-31T23:30:00Z as text, but is half an hour earlier. Equal times pass. The "!" is
    // needed since insist doesn't narrow types.
    insist(Date.parse(updated_at!) >= Date.parse(created_at!))
  }
  // Freezing is shallow, but the nested settings, model and policy were already frozen by their
  // own decoders.
  return Object.freeze(profile)
}

/** It has to name the one who was expected to dream. */
export function decodeManualDreamRequest(value: unknown, executionHome: ExecutionHome): ManualDreamRequest {
  const given = requireMembers(value)
  // Compared before anything else is decoded; both kind and device have to be strictly equal.
  insist(given.execution_home_kind === executionHome.kind && given.device_id === executionHome.deviceId)
  const request: ManualDreamRequest = {
    requestId: identifierOf(given.request_id),
    generation: integerOf(given.generation, 1),
    profileRevision: integerOf(given.profile_revision, 1),
    requestedAt: validateStrictTimestamp(given.requested_at),
    expiresAt: validateStrictTimestamp(given.expires_at),
  }
  // Only the order of the two times matters here; whether the request has already expired is left
  // to the caller.
  insist(Date.parse(request.expiresAt) > Date.parse(request.requestedAt))
  return Object.freeze(request)
}

/**
 * Has to equal the number of members in GrowthSettings. If a member is added there and decoded
 * without raising this, every complete update is refused.
 */
const SETTINGS_FIELDS = 13
const MAX_TIME_ZONE = 64

function insist(isKept: boolean): void {
  if (!isKept) throw contractError()
}

function requireMembers(value: unknown): JsonObject {
  if (isJsonObject(value)) return value
  throw contractError()
}

function booleanOf(value: unknown): boolean {
  if (typeof value === 'boolean') return value
  throw contractError()
}

function requireText(value: unknown): string {
  // Blank text is refused, but what passes is returned with its outer spaces.
  if (typeof value === 'string' && value.trim() !== '') return value
  throw contractError()
}

function identifierOf(value: unknown): string {
  if (isRuntimeIdentifier(value)) return value
  throw contractError()
}

function integerOf(value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): number {
  // Number.isSafeInteger refuses numeric strings, fractions, NaN and infinities, so nothing is
  // converted or rounded. Both bounds are inclusive.
  if (Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max) return value as number
  throw contractError()
}

function wordOf<Word extends string>(value: unknown, ...words: Word[]): Word {
  // Returns the listed word rather than the value, which gives the result its narrow type without
  // a cast.
  const word = words.find((one) => one === value)
  if (word === undefined) throw contractError()
  return word
}

function orNull<Value>(value: unknown, decode: (value: unknown) => Value): Value | null {
  // Only null skips the decoder; undefined goes through it, so a missing member isn't quietly
  // taken for null.
  return value === null ? null : decode(value)
}

function timeZoneOf(value: unknown): string {
  const timeZone = requireText(value)
  if (timeZone.length > MAX_TIME_ZONE) throw contractError()
  try {
    // Built only for its check: the constructor throws a RangeError for a zone it doesn't know.
    // requireText has to come first, since an undefined timeZone would select the zone of the
    // machine.
    new Intl.DateTimeFormat('en', { timeZone })
  } catch {
    throw new GrowthTimeZoneError()
  }
  return timeZone
}
