/*
 * Keeps the skills chosen for the next message of each conversation and mirrors them in storage,
 * so that they are there again when the user returns. The catalog is loaded at the start and
 * whenever the sources tell of a change, and each successful load drops choices that are no longer
 * offered. Selecting, removing and restoring go through `request`, which puts the refs in order
 * and stores them; clearing and binding write to storage themselves.
 */
import { computed, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'
import {
  isOfferedAlone,
  pluginActivations,
  selectedSkillsOf,
  type SkillCatalog,
  skillOptionsOf,
  type SkillSources,
  UNKNOWN_SKILL,
} from './skill-options.ts'

export interface RuntimeSkillSelectionInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: () => string
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
  errorMessage: Ref<string>
  selectedCapabilityIds: () => readonly string[]
  sources: SkillSources
}

/** What becomes of an option that the user has chosen. */
export type SkillSelectionResult =
  | { kind: 'product_capability'; capabilityId: string }
  | { kind: 'runtime_skills'; activationSurface?: string }
  | { kind: 'runtime_skill' }

/**
 * Counts the whole choice, not what a single option adds.
 */
const MAX_REQUESTED_SKILLS = 32

/** Which skills the next message of each conversation asks for. */
export function useConversationRuntimeSkillSelection(inputs: RuntimeSkillSelectionInputs) {
  const { conversationId, storage, errorMessage, selectedCapabilityIds, sources } = inputs
  const catalog = shallowRef<SkillCatalog>({ skills: [], activations: [] })
  const requestedSkillRefs = shallowRef<readonly string[]>([])

  // Runs synchronously, so that the refs belong to the new id as soon as it changes. Later, a
  // `request` in between would store the former conversation's refs under the new id.
  watch(conversationId, (id) => (requestedSkillRefs.value = readRefs(storage, id)), { immediate: true, flush: 'sync' })
  // Listing plug-ins may bring their skills up to date, which `follow` tells of. So they are asked for once.
  const listedPlugins = sources.listPlugins().catch((error: unknown) => {
    getLogger('Quillstead').warn('The composer offers no plug-ins', error)
    return undefined
  })
  let latestLoad: object | undefined
  void load()
  onScopeDispose(sources.follow(() => void load()))

  async function load(): Promise<void> {
    // A fresh object marks each load. One that is no longer the latest gives up after its wait, so
    // a slow older answer can't replace a newer catalog or report a stale error.
    const attempt = (latestLoad = {})
    // Undefined after a failed listing, which is not the same as an empty list: only a real list
    // lets choices of plug-ins be dropped.
    const plugins = await listedPlugins
    try {
      const skills = await sources.listSkills()
      if (attempt !== latestLoad) return
      const activations = pluginActivations(plugins ?? [], skills)
      catalog.value = { skills, activations }
      // While plug-ins can't be asked, nothing that the user has chosen of them is dropped.
      const ofPlugins = plugins
        ? activations.flatMap(({ skillRefs }) => skillRefs)
        : skills.filter(({ origin }) => origin === 'plugin').map(({ skillRef }) => skillRef)
      // A skill that isn't offered alone may still stay when a plug-in brings it.
      const allowed = new Set([...skills.filter(isOfferedAlone).map(({ skillRef }) => skillRef), ...ofPlugins])
      request(requestedSkillRefs.value.filter((ref) => allowed.has(ref)))
    } catch (error) {
      if (attempt !== latestLoad) return
      errorMessage.value = describeError(
        error,
        translate('desktop.vnext.conversation.composer.skillCatalogUnavailable'),
      )
    }
  }

  function request(refs: readonly string[]): void {
    // Sorted and without duplicates, so the same choice is stored as the same text: b, a, b
    // becomes a, b.
    requestedSkillRefs.value = [...new Set(refs)].toSorted()
    store(conversationId(), requestedSkillRefs.value)
  }

  function store(id: string, refs: readonly string[]): void {
    if (refs.length === 0) storage.removeItem(itemOf(id))
    else storage.setItem(itemOf(id), JSON.stringify(refs))
  }

  /** Answers nothing when that can't be added. */
  function select(optionId: string): SkillSelectionResult | undefined {
    const activation = catalog.value.activations.find(({ id }) => id === optionId)
    // Nothing is stored for a capability. The caller gets its id and has to select it.
    if (activation?.capabilityId) return { kind: 'product_capability', capabilityId: activation.capabilityId }
    const skill = catalog.value.skills.find((each) => each.id === optionId && isOfferedAlone(each))
    const added = activation?.skillRefs ?? (skill ? [skill.skillRef] : [])
    const wanted = new Set([...requestedSkillRefs.value, ...added])
    // An equal size means that nothing new came. An option is taken whole or not at all: with 31
    // chosen, one that adds two would make 33 and is refused.
    if (wanted.size === requestedSkillRefs.value.length || wanted.size > MAX_REQUESTED_SKILLS) return undefined
    request([...wanted])
    if (!activation) return { kind: 'runtime_skill' }
    const { activationSurface } = activation
    return { kind: 'runtime_skills', ...(activationSurface && { activationSurface }) }
  }

  function remove(optionId: string): void {
    const { activations, skills } = catalog.value
    // The ref itself follows the prefix, so a skill that the catalog doesn't know can be removed
    // as well.
    const removed = optionId.startsWith(UNKNOWN_SKILL)
      ? [optionId.slice(UNKNOWN_SKILL.length)]
      : (activations.find(({ id }) => id === optionId)?.skillRefs ??
        skills.filter(({ id }) => id === optionId).map(({ skillRef }) => skillRef))
    request(requestedSkillRefs.value.filter((ref) => !removed.includes(ref)))
  }

  // `restore` replaces the whole choice with those refs that the catalog holds, so it needs a
  // loaded catalog.
  return {
    requestedSkillRefs,
    skillOptions: computed(() => skillOptionsOf(catalog.value, requestedSkillRefs.value, selectedCapabilityIds())),
    selectedSkills: computed(() => selectedSkillsOf(catalog.value, requestedSkillRefs.value)),
    select,
    remove,
    /** As an earlier message has asked for them. */
    restore(refs: readonly string[]): void {
      request(refs.filter((ref) => catalog.value.skills.some(({ skillRef }) => skillRef === ref)))
    },
    clear(id = conversationId()): void {
      store(id, [])
      // Clearing another conversation touches only its stored item, not the choice on the screen.
      if (id === conversationId()) requestedSkillRefs.value = []
    },
    /** The new conversation goes on with what was chosen for it. */
    bindConversation(id: string): void {
      const former = conversationId()
      // Stored under the new id first, so that the watcher finds the refs there when the
      // conversation changes to it.
      store(id, requestedSkillRefs.value)
      // With equal ids this would delete what was just stored.
      if (former !== id) store(former, [])
    },
  }
}

function readRefs(storage: RuntimeSkillSelectionInputs['storage'], id: string): string[] {
  try {
    const refs: unknown = JSON.parse(storage.getItem(itemOf(id)) ?? '[]')
    // One entry that isn't a string discards the whole list, as does text that can't be parsed.
    return Array.isArray(refs) && refs.every((ref) => typeof ref === 'string') ? refs : []
  } catch {
    return []
  }
}

function itemOf(conversationId: string): string {
  return `quillstead.conversation-skills:${conversationId || 'new'}`
}
