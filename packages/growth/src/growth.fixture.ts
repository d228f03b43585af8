/*
 * Builds sample settings and a saved profile for tests, each call giving a new object whose
 * settings can be overridden in part.
 */
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import type { GrowthModelEntry, GrowthProfile, GrowthSettings } from './growth-profile.ts'

/**
 * Shared by every profile built here, as the same object rather than a copy.
 */
export const MODEL: GrowthModelEntry = {
  id: '22222222-2222-4222-8222-222222222222',
  display_name: 'Thinker',
  provider_name: 'models.test',
}

export function growthSettings(part: Partial<GrowthSettings> = {}): GrowthSettings {
  // The overrides come last and so win, but nothing checks that the members still agree.
  return {
    automatic_dream_enabled: true,
    schedule_mode: 'adaptive',
    timezone: 'Europe/Berlin',
    preferred_local_minute: 540,
    preferred_weekday: 1,
    min_source_runs: 3,
    quiet_period_seconds: 1800,
    max_wait_seconds: 86_400,
    max_jobs_per_day: 2,
    reasoning_effort: 'medium',
    model_selection_mode: 'recommended',
    model_entry_id: null,
    fallback_policy: 'fallback_to_recommended',
    ...part,
  }
}

/** As the user has saved it. */
export function growthProfile(settings: Partial<GrowthSettings> = {}): GrowthProfile {
  // Only the settings follow the argument. The policy stays at "recommended", so with an explicit
  // model choice the result no longer passes decodeGrowthProfile.
  return {
    profile_id: '33333333-3333-4333-8333-333333333333',
    target_agent_id: DEFAULT_AGENT_ID,
    revision: 1,
    source: 'user',
    settings: growthSettings(settings),
    manual_request_generation: 0,
    manual_requested_at: null,
    selected_model: null,
    effective_policy: {
      state: 'resolved',
      reason_code: null,
      policy_ref: 'device',
      policy_valid_until: null,
      model_resolution: 'recommended',
      resolved_model: MODEL,
    },
    created_at: '2026-01-01T00:00:00.000Z',
    updated_at: '2026-01-01T00:00:00.000Z',
  }
}
