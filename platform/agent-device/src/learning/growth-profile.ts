/*
 * Keeps a single stored row of dream settings and the user's requests for a dream, and works out
 * from both which model a dream would use now. Settings are decoded and checked on their way in
 * and decoded again on each read. Without a stored row the defaults apply under revision 0. Each
 * write raises the revision, and a caller must name the current one before it may save or request,
 * so two open pages can't overwrite each other unnoticed. The model isn't stored as resolved: it
 * is chosen anew from the usable routes each time the profile or route is asked for.
 */
import { randomUUID } from 'node:crypto'
import { DreamState } from '@quillstead/agent-protocol/evolution_services'
import type { DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'
import { GrowthContractError } from '@quillstead/growth/growth-errors'
import {
  decodeGrowthSettings,
  type GrowthEffectivePolicy,
  type GrowthModelEntry,
  type GrowthProfile,
  type GrowthSettings,
  unavailablePolicy,
} from '@quillstead/growth/growth-profile'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { v5 } from 'uuid'
import { systemZone } from '../automations/schedule-times.ts'
import { DeviceFailure } from '../failure.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { ModelRoutes } from '../ledger/model-routes.ts'
import type { DreamRequestRow, GrowthProfileRow } from '../ledger/tables/learning.ts'

/** Whether, when and with which model the agent dreams. It costs the user's money, so only the user switches it on. */
export interface GrowthProfiles {
  /**
   * Reading stores nothing: before the first write it returns the defaults with revision 0, a null
   * id and the source 'default'.
   */
  profile(): GrowthProfile
  /** Whether the user has switched dreams on. Quick enough to be asked all the time. */
  isAutomatic(): boolean
  /** Refused when the profile has changed since the revision that the user saw. */
  save(revision: number, settings: unknown): GrowthProfile
  /**
   * Checks the revision as saving does. The first request also stores the default settings if
   * there are none.
   */
  requestDream(revision: number): DreamRequestRow
  /** Newest first. */
  requests(limit: number): DreamRequestRow[]
  /** The latest one, while it waits for its dream. */
  openRequest(): DreamRequestRow | undefined
  /**
   * One entry for each pair of connection and model, however many usable routes share it.
   */
  models(): GrowthModelEntry[]
  /** To the model of the policy that is in force. */
  route(): DeviceDirectModelRoute | undefined
}

/** So long a request waits for something to dream of. */
const REQUEST_LIFETIME_MS = 24 * 60 * 60 * 1000

export function createGrowthProfiles({ store, now }: Ledger, routes: ModelRoutes): GrowthProfiles {
  // No key is needed because write() reuses the id of the existing row, so the table never gets a
  // second one from here.
  const saved = (): GrowthProfileRow | undefined => store.first<GrowthProfileRow>('SELECT * FROM growth_profile')

  function settingsOf(row: GrowthProfileRow | undefined): GrowthSettings {
    return row ? decodeGrowthSettings(JSON.parse(row.settings)) : defaultSettings()
  }

  // Replaces the whole row, so whatever must survive is read first: the id and created_at. The
  // revision goes from none to 1, then 2 and so on. updated_at never falls before created_at, even
  // when the clock has been set back.
  function write(settings: GrowthSettings): void {
    const row = saved()
    store.run(
      `INSERT OR REPLACE INTO growth_profile (id, revision, settings, created_at, updated_at) VALUES (?, ?, ?, ?, ?)`,
      row?.id ?? randomUUID(),
      (row?.revision ?? 0) + 1,
      JSON.stringify(settings),
      row?.created_at ?? now(),
      Math.max(now(), row?.created_at ?? 0),
    )
  }

  // Revision 0 stands for "nothing saved yet". Call it inside the transaction that writes, or
  // another write could come between the check and the change.
  function requireSeen(revision: number): void {
    if (revision === (saved()?.revision ?? 0)) return
    const details = { reason: 'changed' }
    throw new DeviceFailure('RUNTIME_CONFLICT', 'The dream settings have changed in the meantime', { details })
  }

  // Refers to profiles, which is declared further down; that works because it is called only after
  // the object exists.
  const latestRequest = (): DreamRequestRow | undefined => profiles.requests(1)[0]

  const profiles: GrowthProfiles = {
    profile() {
      const row = saved()
      const settings = settingsOf(row)
      const models = profiles.models()
      const request = latestRequest()
      return {
        profile_id: row?.id ?? null,
        target_agent_id: DEFAULT_AGENT_ID,
        revision: row?.revision ?? 0,
        source: row ? 'user' : 'default',
        settings,
        manual_request_generation: request?.generation ?? 0,
        manual_requested_at: request ? timeText(request.requested_at) : null,
        selected_model: models.find(({ id }) => id === settings.model_entry_id) ?? null,
        effective_policy: policyOf(settings, models),
        created_at: row ? timeText(row.created_at) : null,
        updated_at: row ? timeText(row.updated_at) : null,
      }
    },

    // SQLite reads a JSON true as 1 and false as 0, so the row is found only when the switch is
    // on. No row counts as off, which agrees with the defaults. No settings are decoded here.
    isAutomatic: () =>
      store.first("SELECT 1 FROM growth_profile WHERE settings ->> '$.automatic_dream_enabled'") !== undefined,

    save: (revision, settings) =>
      store.transaction(() => {
        requireSeen(revision)
        const wanted = usable(settings)
        write(wanted)
        // Switching off also cancels waiting dreams, but only those of generation 0. A dream that
        // belongs to a request bears the generation of that request and stays.
        if (!wanted.automatic_dream_enabled) {
          store.run(
            'UPDATE dream SET state = ?, next_action_at = NULL WHERE state = ? AND generation = 0',
            DreamState.CANCELLED,
            DreamState.PENDING,
          )
        }
        return profiles.profile()
      }),

    requestDream: (revision) =>
      store.transaction(() => {
        requireSeen(revision)
        // The request records a profile revision, so a row must exist before saved() is read
        // below. A user who saw revision 0 thereby gets a request for revision 1.
        if (!saved()) write(defaultSettings())
        store.run(
          'INSERT INTO dream_request (id, profile_revision, requested_at, expires_at) VALUES (?, ?, ?, ?)',
          randomUUID(),
          saved()!.revision,
          now(),
          now() + REQUEST_LIFETIME_MS,
        )
        return latestRequest()!
      }),

    requests: (limit) =>
      store.all<DreamRequestRow>('SELECT * FROM dream_request ORDER BY generation DESC LIMIT ?', limit),

    // Only the newest request counts, so a later one hides those before it. It is no longer open
    // from the very millisecond of expires_at, or as soon as a dream with its generation exists,
    // whatever state that dream is in.
    openRequest() {
      const request = latestRequest()
      if (!request || request.expires_at <= now()) return undefined
      return store.first('SELECT 1 FROM dream WHERE generation = ?', request.generation) ? undefined : request
    },

    // The map drops routes with the same id. An address that can't be parsed, or is missing, makes
    // the model's own id serve as the provider name.
    models() {
      const entries = new Map(routes.usable().map((route) => [modelIdOf(route), route]))
      return [...entries].map(([id, { modelId, provider }]) => ({
        id,
        display_name: modelId,
        provider_name: URL.parse(provider?.baseUrl ?? '')?.host || modelId,
      }))
    },

    // Without a resolved model the id compared is undefined, which no route has, so the answer is
    // undefined too.
    route() {
      const { resolved_model: model } = profiles.profile().effective_policy
      return routes.usable().find((route) => modelIdOf(route) === model?.id)
    },
  }
  return profiles
}

export function timeText(time: number): string {
  return new Date(time).toISOString()
}

/**
 * Only a breach of the settings contract becomes an INVALID_REQUEST with its code; any other error
 * is passed on unchanged.
 */
function usable(settings: unknown): GrowthSettings {
  try {
    return decodeGrowthSettings(settings, 'update')
  } catch (error) {
    if (!(error instanceof GrowthContractError)) throw error
    throw new DeviceFailure('INVALID_REQUEST', 'These dream settings can’t be used', {
      details: { reason: error.code },
    })
  }
}

/**
 * A chosen model that is still usable wins in either mode. If it is gone, the first usable one
 * takes its place, unless the mode is 'explicit' and the fallback 'strict'. With models A and B
 * and a missing choice C, 'explicit' with another fallback gives A as 'recommended_fallback',
 * while 'strict' gives the unavailable policy. So does an empty list.
 */
function policyOf(settings: GrowthSettings, models: readonly GrowthModelEntry[]): GrowthEffectivePolicy {
  const { model_selection_mode, model_entry_id, fallback_policy } = settings
  const chosen = models.find(({ id }) => id === model_entry_id)
  const isStrict = model_selection_mode === 'explicit' && fallback_policy === 'strict'
  const model = chosen ?? (isStrict ? undefined : models[0])
  if (!model) return unavailablePolicy('model_or_policy_invalid')
  return {
    state: 'resolved',
    reason_code: null,
    policy_ref: 'device',
    policy_valid_until: null,
    model_resolution: chosen
      ? 'explicit'
      : model_selection_mode === 'explicit'
        ? 'recommended_fallback'
        : 'recommended',
    resolved_model: model,
  }
}

/**
 * Built anew on each call, so until something is saved the time zone follows the system; the first
 * write fixes it.
 */
function defaultSettings(): GrowthSettings {
  return {
    automatic_dream_enabled: false,
    schedule_mode: 'adaptive',
    timezone: systemZone(),
    preferred_local_minute: 120,
    preferred_weekday: 1,
    min_source_runs: 5,
    quiet_period_seconds: 1800,
    max_wait_seconds: 86_400,
    max_jobs_per_day: 1,
    reasoning_effort: 'medium',
    model_selection_mode: 'recommended',
    model_entry_id: null,
    fallback_policy: 'fallback_to_recommended',
  }
}

/** Stays the same when a connection gets another address. */
function modelIdOf({ connectionId, modelId }: DeviceDirectModelRoute): string {
  // The same connection and model give the same id each time, which lets a saved model_entry_id be
  // found again after a restart.
  return v5(`${connectionId} ${modelId}`, NAMESPACE)
}

/**
 * Must not change: saved choices hold ids made with it and would match no model any more.
 */
const NAMESPACE = '5b9f3c0e-7b0a-4a57-8f0d-8f8d2f4f6b11'
