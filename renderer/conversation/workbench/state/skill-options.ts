/*
 * Turns the lists of plug-ins and skills into what the composer offers and into what a message has
 * already asked for. First pluginActivations works out which plug-ins can be added whole; its
 * result and the skills form the catalog that skillOptionsOf and selectedSkillsOf read. A request
 * is a flat list of skill references, so a plug-in of skills counts as chosen when all of its
 * references are in that list. A plug-in that stands for an ability of the product is matched by
 * its capability id instead. The functions keep no state, so they can be run again after each
 * change.
 */
import { isPresentationAuthoringSkill } from '../../../shell/support/presentation-skill.ts'
import { translateForSystem } from '../../../shell/text/system-text.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { runtimeSkillDisplay } from '../../../workbench-surfaces/tool-results/runtime-skills.ts'
import type { SelectedSkill, SkillOption } from '../definitions/composer-selections.ts'

/** A skill of the agent that a message can ask for. */
export interface SelectableRuntimeSkill {
  /** "runtime-skill:" and the reference. */
  readonly id: string
  /**
   * Plug-ins list their skills by this name, whereas messages ask for them by the reference.
   */
  readonly name: string
  readonly skillRef: string
  readonly title: string
  readonly description: string
  /**
   * Shown in place of the description when it isn't empty and the skill has no localized texts.
   */
  readonly whenToUse: string
  /** Those of plug-ins are asked for together. */
  readonly origin: 'plugin' | 'builtin' | 'installed'
  readonly iconUrl?: string
}

export interface ComposerPlugin {
  readonly id: string
  readonly name: string
  readonly enabled: boolean
  /** What it still needs to know before it works. */
  readonly missingEnvironment: readonly string[]
  /**
   * Without it, the display name and description are shown as they come.
   */
  readonly localizationKey?: string
  readonly displayName: string
  readonly description: string
  readonly iconUrl?: string
  /** The names of its skills. */
  readonly skills: readonly string[]
  readonly activationContributions: readonly PluginActivationContribution[]
}

export interface PluginActivationContribution {
  readonly kind: 'product_capability' | 'runtime_skills'
  /**
   * An activation is made just for contributions that include conversation_composer here.
   */
  readonly placements: readonly string[]
  /**
   * A contribution of kind product_capability without this yields no activation.
   */
  readonly capabilityId?: string
  readonly activationSurface?: string
}

export interface SkillSources {
  listPlugins(): Promise<readonly ComposerPlugin[]>
  listSkills(): Promise<readonly SelectableRuntimeSkill[]>
  /** Tells when there are others. Answers how to stop that. */
  follow(listener: () => void): () => void
}

/** What a plug-in adds to a message: an ability of the product, or all of its skills. */
export interface PluginActivation {
  readonly id: string
  readonly plugin: ComposerPlugin
  readonly capabilityId?: string
  readonly skillRefs: readonly string[]
  readonly activationSurface?: string
}

export interface SkillCatalog {
  readonly skills: readonly SelectableRuntimeSkill[]
  readonly activations: readonly PluginActivation[]
}

export function pluginActivations(
  plugins: readonly ComposerPlugin[],
  skills: readonly SelectableRuntimeSkill[],
): PluginActivation[] {
  // One missing setting is enough to leave a plug-in out, even if it is enabled.
  const usable = plugins.filter(({ enabled, missingEnvironment }) => enabled && missingEnvironment.length === 0)
  return usable.flatMap((plugin) =>
    plugin.activationContributions
      .filter(({ placements }) => placements.includes('conversation_composer'))
      .flatMap((contribution) => activationOf(plugin, contribution, skills) ?? []),
  )
}

/** Plug-ins first. */
export function skillOptionsOf(
  { skills, activations }: SkillCatalog,
  requested: readonly string[],
  capabilityIds: readonly string[],
): SkillOption[] {
  // The two kinds of plug-in differ in how they are found and marked: by the capability id if
  // there is one, otherwise by their skill references, all of which must be requested.
  const ofPlugins = activations.map(({ id, plugin, capabilityId, skillRefs }): SkillOption => ({
    id,
    kind: 'plugin',
    ...pluginTexts(plugin),
    aliases: [nameOf(plugin), ...(capabilityId ? [capabilityId] : skillRefs)],
    ...(plugin.iconUrl && { iconUrl: plugin.iconUrl }),
    selected: capabilityId ? capabilityIds.includes(capabilityId) : areRequested(skillRefs, requested),
  }))
  // Skills that come with a plug-in are left out here, as the plug-in's own option covers them.
  const ofAgent = skills.filter(isOfferedAlone).map((skill): SkillOption => {
    const { id, skillRef, title, description, iconUrl } = skill
    const otherNames = isPresentationAuthoringSkill(skillRef) ? ['ppt', 'pptx', 'powerpoint', '幻灯片'] : []
    return {
      id,
      kind: 'skill',
      ...skillTexts(skill),
      aliases: [skillRef, title, description, ...otherNames],
      ...(iconUrl && { iconUrl }),
      iconKind: runtimeSkillDisplay(skillRef).iconKind,
      selected: requested.includes(skillRef),
    }
  })
  return [...ofPlugins, ...ofAgent]
}

/** What the message asks for already. One that nobody knows shows its reference. */
export function selectedSkillsOf({ skills, activations }: SkillCatalog, requested: readonly string[]): SelectedSkill[] {
  // Activations for a capability have no skill references and so never count as requested here.
  // They are no part of this result.
  const whole = activations.filter(({ skillRefs }) => areRequested(skillRefs, requested))
  const covered = new Set(whole.flatMap(({ skillRefs }) => skillRefs))
  const ofPlugins = whole.map(({ id, plugin }): SelectedSkill => ({
    id,
    label: pluginTexts(plugin).label,
    ...(plugin.iconUrl && { iconUrl: plugin.iconUrl }),
    source: 'plugin',
  }))
  // What a chosen plug-in covers isn't listed again. With read-books@1, close-books@1 and rhyme@1
  // requested, a plug-in of the first two shows as one entry and rhyme@1 as another. If
  // close-books@1 is missing, read-books@1 is treated as a skill of its own.
  const others = requested.filter((ref) => !covered.has(ref) && runtimeSkillDisplay(ref).visible)
  return [
    ...ofPlugins,
    ...others.map((ref): SelectedSkill => {
      const skill = skills.find(({ skillRef }) => skillRef === ref)
      const { iconKind } = runtimeSkillDisplay(ref)
      if (!skill) {
        // The reference serves as title, so it becomes the label unless localized texts exist for
        // it.
        const label = skillTexts({ skillRef: ref, title: ref, whenToUse: '', description: '' }).label
        return { id: UNKNOWN_SKILL + ref, label, iconKind, source: 'runtime' }
      }
      const { id, iconUrl } = skill
      return { id, label: skillTexts(skill).label, ...(iconUrl && { iconUrl }), iconKind, source: 'runtime' }
    }),
  ]
}

/** Before the reference of a skill that the catalog doesn't know. */
export const UNKNOWN_SKILL = 'runtime-skill:'

/** Whether the user can ask for the skill by itself. */
export function isOfferedAlone({ origin, skillRef }: SelectableRuntimeSkill): boolean {
  return origin !== 'plugin' && runtimeSkillDisplay(skillRef).visible
}

function activationOf(
  plugin: ComposerPlugin,
  { kind, capabilityId, activationSurface }: PluginActivationContribution,
  skills: readonly SelectableRuntimeSkill[],
): PluginActivation | undefined {
  // Built from the name, for example plugin-activation:ledger:runtime-skills. The suffix keeps
  // activations of different kinds from one plug-in apart.
  const id = `plugin-activation:${nameOf(plugin)}`
  if (kind === 'product_capability') {
    return capabilityId
      ? { id: `${id}:product-capability:${capabilityId}`, plugin, capabilityId, skillRefs: [] }
      : undefined
  }
  // Restricted to plug-in skills, so that an installed skill of the same name isn't taken for the
  // plug-in's. If two share a name, the later one in the list is used.
  const ofPlugins = new Map(skills.filter(({ origin }) => origin === 'plugin').map((skill) => [skill.name, skill]))
  // A name without a match adds nothing, which makes the result shorter than the plug-in's list.
  // The check below relies on that.
  const found = plugin.skills.flatMap((name) => ofPlugins.get(name)?.skillRef ?? [])
  // Half a plug-in would only seem to work.
  if (found.length === 0 || found.length < plugin.skills.length) return undefined
  // Sorted, so the references don't depend on the order in which the plug-in names its skills:
  // read-books@1 and close-books@1 come out with close-books@1 first. A copy is sorted, not the
  // list itself.
  const skillRefs = found.toSorted()
  return { id: `${id}:runtime-skills`, plugin, skillRefs, ...(activationSurface && { activationSurface }) }
}

function areRequested(skillRefs: readonly string[], requested: readonly string[]): boolean {
  // The check of the length matters because every is true for an empty list, which would mark a
  // plug-in without references as chosen.
  return skillRefs.length > 0 && skillRefs.every((ref) => requested.includes(ref))
}

function nameOf({ id, name }: ComposerPlugin): string {
  // With an empty name, the id plugin:ledger gives ledger.
  return name || id.replace(/^plugin:/, '')
}

function pluginTexts({ localizationKey: key, displayName, description }: ComposerPlugin) {
  if (!key) return { label: displayName, description }
  const group = 'desktop.skillMarket.plugin.catalog'
  return {
    label: translateValue(group, [key, 'name'], undefined, displayName),
    description: translateForSystem(group, [key, 'description'], description),
  }
}

/**
 * Takes just the fields it needs, so that a reference without a catalog entry can be given texts
 * as well.
 */
function skillTexts(skill: Pick<SelectableRuntimeSkill, 'skillRef' | 'title' | 'whenToUse' | 'description'>) {
  const { skillRef, title, whenToUse, description } = skill
  const { localizationKey: key } = runtimeSkillDisplay(skillRef)
  if (!key) return { label: title, description: whenToUse || description }
  return {
    label: translate(`desktop.vnext.conversation.composer.runtimeSkills.${key}.label`),
    description: translate(`desktop.vnext.conversation.composer.runtimeSkills.${key}.description`),
  }
}
