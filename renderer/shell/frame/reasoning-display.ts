/*
 * Holds one yes-or-no setting in memory and mirrors it to the storage it is given. Loading and
 * setting end alike: success marks the setting as initialized and clears the error, while a
 * failure is kept in the error and thrown on. Callers get read-only refs, so the value changes
 * only through these two methods.
 */
import { readonly, ref, shallowReadonly, shallowRef, type Ref } from 'vue'

/** Whether conversations show how the agent thinks. */
export interface ReasoningDisplayPreference {
  showReasoning: Readonly<Ref<boolean>>
  loading: Readonly<Ref<boolean>>
  initialized: Readonly<Ref<boolean>>
  /** How the last access to the storage failed, if it did. */
  error: Readonly<Ref<unknown>>
  /** Reads the storage once; again only with `force`. */
  load(force?: boolean): Promise<void>
  setShowReasoning(value: boolean): Promise<void>
}

const STORAGE_KEY = 'quillstead-reasoning-display-v1'

export function createReasoningDisplayPreference(
  storage: Pick<Storage, 'getItem' | 'setItem'>,
): ReasoningDisplayPreference {
  const showReasoning = ref(true)
  const loading = ref(false)
  const initialized = ref(false)
  const error = shallowRef<unknown>(null)

  function settle() {
    initialized.value = true
    error.value = null
  }

  return {
    showReasoning: readonly(showReasoning),
    loading: readonly(loading),
    initialized: readonly(initialized),
    error: shallowReadonly(error),

    async load(force = false) {
      // A successful write counts too, so a later plain load doesn't read. After a failed first
      // load the next one tries again.
      if (initialized.value && !force) return
      loading.value = true
      try {
        // A missing or unknown record leaves the value as it is, at first true; broken JSON
        // throws.
        showReasoning.value = parseRecord(storage.getItem(STORAGE_KEY)) ?? showReasoning.value
        settle()
      } catch (cause) {
        error.value = cause
        throw cause
      } finally {
        loading.value = false
      }
    },

    async setShowReasoning(value) {
      const previous = showReasoning.value
      // Shown before it is stored, and put back if the storage refuses.
      showReasoning.value = value
      try {
        storage.setItem(STORAGE_KEY, JSON.stringify({ schemaVersion: 1, showReasoning: value }))
        settle()
      } catch (cause) {
        showReasoning.value = previous
        error.value = cause
        throw cause
      }
    },
  }
}

/** Answers nothing for a record of another shape. */
function parseRecord(json: string | null): boolean | undefined {
  const record = JSON.parse(json ?? 'null') as { schemaVersion?: unknown; showReasoning?: unknown } | null
  const isKnown = record?.schemaVersion === 1 && typeof record.showReasoning === 'boolean'
  return isKnown ? (record.showReasoning as boolean) : undefined
}
