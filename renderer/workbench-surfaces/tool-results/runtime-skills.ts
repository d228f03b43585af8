/*
 * Decides whether and how a skill of the agent appears, from a fixed table. A reference is
 * trimmed, lowered and stripped of its version before the lookup, so one entry serves a skill at
 * whatever version.
 */
import type { ToolIconKind } from '../../features/device-tools/index.ts'

/** How a skill of the agent is shown, if at all. */
export interface RuntimeSkillDisplay {
  readonly visible: boolean
  /** Names its texts below "desktop.vnext.conversation.composer.runtimeSkills." */
  readonly localizationKey?:
    | 'skillCreator'
    | 'mediaCreation'
    | 'presentationAuthoring'
    | 'webResearch'
    | 'noteAuthoring'
  readonly iconKind: ToolIconKind
}

/**
 * Keys must be written as skillRefKey returns them, in lower case and without a version, or the
 * lookup misses them.
 */
const RUNTIME_SKILL_DISPLAY: ReadonlyMap<string, RuntimeSkillDisplay> = new Map<string, RuntimeSkillDisplay>([
  ['quillstead-base', { visible: false, iconKind: 'home' }],
  ['quillstead-skill-creator', { visible: true, localizationKey: 'skillCreator', iconKind: 'package' }],
  ['media-creation', { visible: true, localizationKey: 'mediaCreation', iconKind: 'image' }],
  [
    'quillstead-presentation-authoring',
    { visible: true, localizationKey: 'presentationAuthoring', iconKind: 'presentation' },
  ],
  ['presentation-authoring', { visible: true, localizationKey: 'presentationAuthoring', iconKind: 'presentation' }],
  ['web-research', { visible: true, localizationKey: 'webResearch', iconKind: 'web' }],
  ['note-authoring', { visible: true, localizationKey: 'noteAuthoring', iconKind: 'note' }],
  ['vision-analysis', { visible: false, iconKind: 'vision' }],
  ['workspace-reading', { visible: false, iconKind: 'file' }],
])

export function runtimeSkillDisplay(skillRef: string): RuntimeSkillDisplay {
  // A skill that isn't listed is still shown, but without a localizationKey, so its name has to
  // come from elsewhere.
  return RUNTIME_SKILL_DISPLAY.get(skillRefKey(skillRef)) ?? { visible: true, iconKind: 'skill' }
}

/** A skill whatever its version: "Web-Research@2" is "web-research". */
export function skillRefKey(skillRef: string): string {
  const name = skillRef.trim().toLowerCase()
  const version = name.lastIndexOf('@')
  return version > 0 ? name.slice(0, version) : name
}
