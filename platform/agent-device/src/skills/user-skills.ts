import type { Conversations } from '../conversations.ts'
import { errorTrace } from '../error-trace.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { ToolSource } from '../tool-contract/tool.ts'
import { type BuiltInSkill, takeInBuiltInSkill } from './built-in-skill.ts'
import { createSkillFolders } from './skill-folders.ts'
import { skillHandlers } from './skill-handlers.ts'
import { createSkillImport } from './skill-import.ts'
import { createSkillPreviews } from './skill-previews.ts'
import { createSkillTools } from './skill-tools.ts'

export interface UserSkills {
  handlers: DeviceHandlers
  tools: ToolSource
  /** Waits for the skill that comes with the application, which is written to the disk and the ledger. */
  close(): Promise<void>
}

/** Instructions with files: the user takes them in and switches them, and the agent follows them and drafts new ones. */
export function createUserSkills(
  { ledger, contents, skills }: Pick<Conversations, 'ledger' | 'contents' | 'skills'>,
  ownFolder: string,
  log: DeviceLog,
  builtIn?: BuiltInSkill,
): UserSkills {
  const folders = createSkillFolders(ownFolder)
  const skillImport = createSkillImport(ledger.store, skills, folders)
  const previews = createSkillPreviews(ledger, contents, skills, skillImport)
  const areComplete = builtIn
    ? takeInBuiltInSkill(builtIn, skills, skillImport).catch((error: unknown) =>
        log.warn('built_in_skill_missing', errorTrace(error)),
      )
    : Promise.resolve()
  return {
    handlers: skillHandlers({ skills, folders, skillImport, previews, contents, log, areComplete }),
    tools: createSkillTools(skills, folders, previews),
    close: () => areComplete,
  }
}
