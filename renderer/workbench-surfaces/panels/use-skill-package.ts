/*
 * Loads the preview of a skill draft, shows its files as a tree and a repository to read from, and
 * saves or installs it. A watcher runs load at once and on every change of id or revision. Each
 * load puts a new token into `latest`, and loads, file reads and take-overs compare the token they
 * began with before they publish what they found. The selected path belongs to the caller: show
 * only proposes one through select. An answer that the preview is outdated leads back to load.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import {
  describeSkillFailure,
  isOutdatedPreview,
  type RuntimeLibrarySkill,
  type SkillPreviewClient,
  type SkillPreviewInspection,
} from '../../features/plugins/index.ts'
import { isAbortError } from '../../shell/diagnostics/ui-error.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { deviceFailureText } from '../../shell/text/device-failures.ts'
import { translate } from '../../shell/text/translate.ts'
import { buildSkillPackageFileTree, createSkillPackageRepository, previewArtifactOf } from './skill-package-files.ts'

export interface SkillPackageInputs {
  previewId: () => string
  /** Changes when the agent has changed the draft. */
  revision: () => unknown
  selectedPath: () => string | undefined
  select: (path: string) => void
  client: SkillPreviewClient
}

const INSTRUCTIONS = 'SKILL.md'
const TEXTS = 'desktop.vnext.surface.skillPackage'

/** The draft of a skill, for as long as the calling component lives: its files, and what the user does with it. */
export function useSkillPackage({ previewId, revision, selectedPath, select, client }: SkillPackageInputs) {
  const inspection = shallowRef<SkillPreviewInspection>()
  const isLoading = ref(false)
  const failure = ref('')
  const busy = ref<'' | 'save' | 'install'>('')
  // Set by saving and by installing alike, and cleared by every load.
  const savedSkill = shallowRef<RuntimeLibrarySkill>()
  const expanded = ref<ReadonlySet<string>>(new Set())
  /** What began under an earlier load shows nothing any more. */
  let latest: object | undefined
  /** By draft, revision and action. A repeated action keeps its key until it succeeds. */
  const keys = new Map<string, string>()

  const tree = computed(() => buildSkillPackageFileTree(inspection.value?.resources ?? []))
  const repository = computed(() => inspection.value && createSkillPackageRepository(inspection.value, readFile))
  const artifact = computed(() => {
    const file = inspection.value?.resources.find(({ path }) => path === selectedPath())
    return file && previewArtifactOf(inspection.value!, file)
  })
  // A preview whose validation result is missing counts as not passed. During a reload the former
  // revision may still be on view, so nothing can be taken over until the load ends.
  const canTakeOver = computed(() => {
    const { status, validationPassed } = inspection.value?.preview ?? {}
    return status === 'ready' && validationPassed === true && !isLoading.value && busy.value === ''
  })

  /** A newer revision takes the place of the former one once it is there. Never rejects. */
  async function load(): Promise<void> {
    const id = previewId()
    // A fresh object is equal to no other, so two loads of the same draft are told apart as well.
    const attempt = (latest = {})
    // Another draft must not stand under the new id, but an older revision of the same one stays
    // on view meanwhile.
    if (inspection.value?.preview.previewId !== id) inspection.value = undefined
    failure.value = ''
    // A take-over from before this load no longer matches `latest` and skips its own reset, so it
    // has to happen here.
    busy.value = ''
    savedSkill.value = undefined
    isLoading.value = true
    try {
      const found = await client.inspectSkillPreview(id)
      if (attempt === latest) show(found)
    } catch (error) {
      if (attempt === latest) failure.value = describeSkillFailure(error, translate(`${TEXTS}.loadFailed`))
    } finally {
      if (attempt === latest) isLoading.value = false
    }
  }

  function show(found: SkillPreviewInspection): void {
    // Read before the inspection is replaced, because the tree is computed from it.
    const known = new Set(tree.value.directories)
    inspection.value = found
    // Folders that are new start open, the others stay as the user left them. With a and b known
    // and only a open, a result with a, b and c opens a and c.
    const isOpen = (folder: string) => expanded.value.has(folder) || !known.has(folder)
    expanded.value = new Set(tree.value.directories.filter(isOpen))
    const paths = found.resources.map(({ path }) => path)
    // The current choice stays if its file still exists, otherwise SKILL.md is taken, then the
    // first file.
    select([selectedPath(), INSTRUCTIONS].find((path) => path !== undefined && paths.includes(path)) ?? paths[0]!)
  }

  async function readFile(request: Parameters<SkillPreviewClient['readSkillPreviewResource']>[0]) {
    const attempt = latest
    try {
      const read = await client.readSkillPreviewResource(request)
      // Content of a superseded preview is given up as an abort, which the catch below passes on
      // unchanged instead of describing it as a failure.
      if (attempt !== latest) throw new DOMException('Preview retired', 'AbortError')
      return read
    } catch (error) {
      if (isAbortError(error)) throw error
      // Not awaited: the reader gets its error at once while the newer revision loads.
      if (attempt === latest && isOutdatedPreview(error)) void load()
      throw new Error(describeSkillFailure(error, translate(`${TEXTS}.fileLoadFailed`)), { cause: error })
    }
  }

  async function takeOver(action: 'save' | 'install'): Promise<void> {
    const preview = inspection.value?.preview
    // A saved skill can still be installed, but an installed one can be neither saved nor
    // installed again.
    const isDone = savedSkill.value && (action === 'save' || savedSkill.value.installed)
    if (!preview || !canTakeOver.value || isDone) return
    const attempt = latest
    const name = `${preview.previewId} ${preview.revision} ${action}`
    // A second try after a failure sends the same key. A new revision makes another name and so
    // gets a key of its own.
    const idempotencyKey = keys.get(name) ?? crypto.randomUUID()
    keys.set(name, idempotencyKey)
    busy.value = action
    failure.value = ''
    try {
      const request = { previewId: preview.previewId, expectedRevision: preview.revision, idempotencyKey }
      // The method is called apart from `client`, so it must not rely on `this`.
      const { skill } = await (action === 'save' ? client.saveSkillPreview : client.installSkillPreview)(request)
      // Comes before the token check, since the action has succeeded even if a newer load has
      // begun.
      keys.delete(name)
      if (attempt !== latest) return
      savedSkill.value = skill
      const done = translate(action === 'save' ? `${TEXTS}.savedSuccess` : `${TEXTS}.installedSuccess`)
      clientFeedback.success(done, { source: 'ConversationSkillPackageSurface' })
    } catch (error) {
      if (attempt !== latest) return
      const reason = describeSkillFailure(error, translate(`${TEXTS}.operationFailed`))
      // load empties `failure`, so the reason is written afterwards, and only if the reload has
      // not failed with a message of its own.
      if (isOutdatedPreview(error)) await load()
      failure.value ||= reason
    } finally {
      if (attempt === latest) busy.value = ''
    }
  }

  function toggle(folder: string): void {
    const isOpen = expanded.value.has(folder)
    expanded.value = new Set(isOpen ? [...expanded.value].filter((id) => id !== folder) : [...expanded.value, folder])
  }

  watch([previewId, revision], load, { immediate: true })
  // Whatever is still under way then matches no token and leaves the state alone.
  onScopeDispose(() => (latest = undefined))

  return {
    preview: computed(() => inspection.value?.preview),
    fileCount: computed(() => inspection.value?.resources.length ?? 0),
    rows: computed(() => tree.value.rows(expanded.value)),
    expanded,
    toggle,
    artifact,
    repository,
    isLoading,
    failure: computed(() => deviceFailureText(failure.value)),
    busy,
    savedSkill,
    canTakeOver,
    load,
    takeOver,
  }
}
