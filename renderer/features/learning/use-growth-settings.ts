/*
 * Loads an agent's growth profile together with the models to choose from, and lets a form edit a
 * copy of its settings. Saving sends that copy with the revision of the loaded profile, and asking
 * for a dream sends the revision alone. Both answer with a new profile, which replaces the old one
 * and the form's content and is passed on to the listener. The two share error and notice, and
 * isAboutSaving tells which button the words belong to.
 */
import { MIN_DREAM_SPACING_MINUTES } from '@quillstead/growth/dream-schedule'
import type {
  GrowthModelEntry,
  GrowthProfile,
  GrowthSettings,
  ManualDreamRequest,
} from '@quillstead/growth/growth-profile'
import { computed, onMounted, ref, shallowRef } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { faultsOf, type GrowthFaults } from './growth-limits.ts'
import type { GrowthPort } from './growth-port.ts'
import { growthText } from './growth-texts.ts'

export interface GrowthSettingsListener {
  requested(request: ManualDreamRequest): void
  profileUpdated(profile: GrowthProfile): void
}

/** The form about when and how the agent dreams. It is saved against the revision that it was read from. */
export function useGrowthSettings(port: GrowthPort, agentId: string, listener: GrowthSettingsListener) {
  const profile = shallowRef<GrowthProfile>()
  const models = shallowRef<readonly GrowthModelEntry[]>([])
  /** What the user edits. */
  const settings = shallowRef<GrowthSettings>()
  const loading = ref(true)
  const saving = ref(false)
  const requesting = ref(false)
  const error = ref('')
  const notice = ref('')
  /** Whether these are about the button below the form. */
  const isAboutSaving = ref(false)
  const faults = shallowRef<GrowthFaults>({})

  // Minute 450 of the day becomes 7 and 30, thus 07:30. Before anything is loaded it reads 00:00.
  const timeText = computed(() => {
    const minute = settings.value?.preferred_local_minute ?? 0
    return [Math.floor(minute / 60), minute % 60].map((part) => String(part).padStart(2, '0')).join(':')
  })
  // In 'explicit' mode the chosen entry must be among the loaded models. Null or an entry that has
  // since disappeared fails, and save then does nothing.
  const isModelValid = computed(() => {
    if (settings.value?.model_selection_mode !== 'explicit') return true
    return models.value.some(({ id }) => id === settings.value?.model_entry_id)
  })

  // Sets both together, so that the revision sent by save belongs to the settings the form started
  // from.
  function show(next: GrowthProfile): void {
    profile.value = next
    settings.value = floored(next.settings)
  }

  function change(part: Partial<GrowthSettings>): void {
    if (!settings.value) return
    // A new object, because a shallow ref notices replacement and not changes within.
    settings.value = { ...settings.value, ...part }
    // A field is marked when it is saved, and no longer than it is wrong.
    const left = faultsOf(settings.value)
    // Only fields marked by the last save are looked at again. Correcting one removes its mark,
    // while another that becomes wrong during editing gets none until the next save.
    const marked = Object.keys(faults.value) as (keyof GrowthFaults)[]
    faults.value = Object.fromEntries(marked.filter((field) => left[field]).map((field) => [field, left[field]]))
  }

  function changeTime(text: string): void {
    // '07:30' gives 7 and 30, thus 450. An emptied field has just one part, so minutes is
    // undefined and the old time stays.
    const [hours, minutes] = text.split(':').map(Number)
    if (Number.isInteger(hours) && Number.isInteger(minutes)) change({ preferred_local_minute: hours! * 60 + minutes! })
  }

  function chooseMode(mode: GrowthSettings['model_selection_mode']): void {
    // Returning to 'explicit' starts from the first model, because leaving it sets the entry to
    // null. Without any models it remains null, which isModelValid refuses.
    const chosen = settings.value?.model_entry_id ?? models.value[0]?.id ?? null
    change({ model_selection_mode: mode, model_entry_id: mode === 'explicit' ? chosen : null })
  }

  async function load(): Promise<void> {
    loading.value = true
    error.value = ''
    try {
      // If either request fails, neither result is used, so the form never shows a profile without
      // its models.
      const [loaded, entries] = await Promise.all([port.loadGrowthProfile(agentId), port.loadGrowthModels()])
      models.value = entries
      show(loaded)
    } catch (cause) {
      fail('settings.loadError', cause)
    } finally {
      loading.value = false
    }
  }

  async function save(): Promise<void> {
    if (!profile.value || !settings.value || saving.value || !isModelValid.value) return
    isAboutSaving.value = true
    error.value = notice.value = ''
    // change sets no lower limit, so a quiet period that is too short is raised here, before the
    // check and before sending.
    const wanted = floored(settings.value)
    faults.value = faultsOf(wanted)
    // Nothing has been sent yet, and saving was never set, so the user can correct the fields and
    // try again at once.
    if (Object.keys(faults.value).length > 0) {
      error.value = growthText('settings.faulty')
      return
    }
    saving.value = true
    try {
      const saved = await port.saveGrowthProfile(agentId, profile.value.revision, wanted)
      // Takes over the new revision too, which the next save has to send.
      show(saved)
      notice.value = growthText('settings.saved')
      listener.profileUpdated(saved)
    } catch (cause) {
      fail('settings.saveError', cause)
    } finally {
      saving.value = false
    }
  }

  async function requestNow(): Promise<void> {
    if (!profile.value || requesting.value) return
    requesting.value = true
    isAboutSaving.value = false
    error.value = notice.value = ''
    try {
      // Edits in the form are not part of the request, and show then replaces them with the
      // settings from the answer.
      const { profile: updated, request } = await port.requestDreamNow(agentId, profile.value.revision)
      show(updated)
      notice.value = growthText('settings.requested')
      listener.requested(request)
      listener.profileUpdated(updated)
    } catch (cause) {
      fail('settings.requestError', cause)
    } finally {
      requesting.value = false
    }
  }

  function fail(text: 'settings.loadError' | 'settings.saveError' | 'settings.requestError', cause: unknown): void {
    getLogger('Growth').warn('The settings for dreams failed', { text, error: cause })
    error.value = growthText(text)
  }

  onMounted(load)

  return {
    change,
    changeTime,
    chooseMode,
    error,
    faults,
    isAboutSaving,
    isModelValid,
    load,
    loading,
    models,
    notice,
    profile,
    requestNow,
    requesting,
    save,
    saving,
    settings,
    timeText,
  }
}

/**
 * Raises the quiet period to the minimum, which is given in minutes and compared in seconds. With
 * a minimum of 10 minutes, 300 would become 600 and 900 would stay. The settings passed in are not
 * changed.
 */
function floored(settings: GrowthSettings): GrowthSettings {
  const quiet_period_seconds = Math.max(settings.quiet_period_seconds, MIN_DREAM_SPACING_MINUTES * 60)
  return { ...settings, quiet_period_seconds }
}
