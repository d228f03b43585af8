const AUTHORING_SKILLS = ['presentation-authoring', 'quillstead-presentation-authoring']

/** Whether a skill reference, with or without its version, names a skill that writes presentations. */
export function isPresentationAuthoringSkill(skillRef: string): boolean {
  const reference = skillRef.trim().toLowerCase()
  return AUTHORING_SKILLS.includes(reference.replace(/(?!^)@[^@]*$/, ''))
}
