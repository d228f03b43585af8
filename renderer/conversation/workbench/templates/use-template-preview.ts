/*
 * Shows a template's pages from the cache when possible and reads them again on a timer. A change
 * of key, reader or service stops everything and starts over; each load then sets the timer for
 * the next, at a pace that depends on what it found. compileAgain interrupts that cycle, asks for
 * another attempt and restarts it. Loads and retries have their own abort controllers, and whoever
 * is aborted leaves the shared state alone.
 */
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { presentationTemplateReadCache as cache } from './template-read-cache.ts'
import { parseTemplatePreview, type PresentationTemplateCatalog, type TemplatePreview } from './template-records.ts'

export interface TemplatePreviewInputs {
  templateId: string
  /** The version to look at; absent for a file that becomes a template. */
  reference?: PresentationTemplateRef
  jobId?: string
  /** Another text means that there may be another preview. */
  revision?: string
  identity: string
  catalog: PresentationTemplateCatalog
  disabled?: boolean
}

const BUSY_POLL_MS = 2500
const POLL_MS = 15_000
const RETRY_MS = 5000

/** The pages of a template, kept up to date while somebody looks at them. */
export function useTemplatePreview(inputs: () => TemplatePreviewInputs) {
  const preview = shallowRef<TemplatePreview>()
  const loading = ref(false)
  const hasFailed = ref(false)
  const retrying = ref(false)
  let current: AbortController | undefined
  let retry: AbortController | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const key = computed(() => {
    const { templateId, reference, jobId, revision } = inputs()
    // Revision is part of the key, so progress reported from outside leads to a new read although
    // the template is the same.
    return JSON.stringify([templateId, reference?.version, reference?.sha256, jobId, revision])
  })
  const compilation = computed(() => preview.value?.compilation)
  /** There will be more to see soon. */
  const processing = computed(() => {
    const { stage, status } = compilation.value ?? {}
    return stage === 'recompiling' || status === 'running' || status === 'pending'
  })
  const canRetry = computed(() => {
    const { reference, jobId, catalog } = inputs()
    const { retry_available, generation } = compilation.value ?? {}
    // A template is retried by reference and generation, a file by its job id; either is enough if
    // the service offers a retry.
    const isTemplate = reference && catalog.retryCompilation && generation !== undefined
    return Boolean(retry_available && (isTemplate || jobId))
  })

  function pollDelay(): number {
    // A page can be ready before its converted picture has an address, so the fast pace goes on
    // until it has one.
    const isCatchingUp = preview.value?.pages.some(({ status, converted }) => status === 'ready' && !converted)
    return processing.value || compilation.value?.status === 'succeeded' || isCatchingUp ? BUSY_POLL_MS : POLL_MS
  }

  function loadAfter(milliseconds: number): void {
    clearTimeout(timer)
    if (milliseconds <= 0) void load()
    else timer = setTimeout(load, milliseconds)
  }

  function forgetLoad(): void {
    clearTimeout(timer)
    current?.abort()
    loading.value = false
  }

  async function load(): Promise<void> {
    forgetLoad()
    const { signal } = (current = new AbortController())
    const { templateId, identity, catalog } = inputs()
    loading.value = true
    try {
      const reply = await catalog.preview(templateId, signal)
      if (signal.aborted) return
      // An answer for another template counts as a failure and is neither shown nor cached.
      if (reply.template_id !== templateId) throw new Error('Preview identity mismatch')
      preview.value = parseTemplatePreview(reply)
      cache.write(catalog, identity, 'preview', key.value, preview.value)
      hasFailed.value = false
    } catch (error) {
      if (signal.aborted) return
      // After an ordinary failure the last preview stays visible; only a loss of access removes it
      // along with the reader's cached entries.
      hasFailed.value = true
      if (cache.isAccessFailure(error)) {
        cache.invalidate(catalog, identity)
        preview.value = undefined
      }
    }
    loading.value = false
    loadAfter(hasFailed.value ? RETRY_MS : pollDelay())
  }

  /** Has the service make the template once more. */
  async function compileAgain(): Promise<void> {
    const { reference, jobId, catalog, identity, disabled } = inputs()
    if (!canRetry.value || retrying.value || disabled) return
    const { signal } = (retry = new AbortController())
    retrying.value = true
    // Stops the polling, so that no older answer arrives while the retry is under way.
    forgetLoad()
    cache.invalidate(catalog, identity)
    const generation = compilation.value?.generation
    try {
      // The template route comes first; the job route serves when reference, generation or the
      // service's method is missing.
      if (reference && catalog.retryCompilation && generation !== undefined) {
        await catalog.retryCompilation(reference, generation, signal)
      } else if (jobId) await catalog.retryImport(jobId, signal)
      if (signal.aborted) return
      // The answer of the retry isn't used; a fresh load shows the new state.
      loadAfter(0)
    } catch {
      if (signal.aborted) return
      hasFailed.value = true
      loadAfter(RETRY_MS)
    }
    retrying.value = false
  }

  function stop(): void {
    forgetLoad()
    retry?.abort()
    retrying.value = false
  }

  watch(
    [key, () => inputs().identity, () => inputs().catalog],
    ([now, identity, catalog]) => {
      // Ends loads and retries for the former key before anything of the new one shows.
      stop()
      hasFailed.value = false
      const kept = cache.read(catalog, identity, 'preview', now)
      preview.value = kept?.value
      // The preview must be set first, since pollDelay reads it. An idle one kept for 4 seconds
      // loads again in 11; without one the load starts at once.
      loadAfter(kept ? kept.storedAt + pollDelay() - Date.now() : 0)
    },
    { immediate: true },
  )
  onScopeDispose(stop)

  return { key, preview, loading, hasFailed, retrying, processing, canRetry, load, compileAgain }
}
