/** Loaded with the first archive: a device that starts has no use for it. */
export function loadSkillArchives(): Promise<typeof import('@quillstead/skill-package/skill-archive')> {
  return import('@quillstead/skill-package/skill-archive')
}
