/*
 * Keeps the state of one selected account skill and carries out changes to it. Each reading lists
 * the library afresh, looks the skill up by its id and turns what it finds into a phase, which
 * goes to subscribers through one followed state. Nothing is read until refresh is called, and
 * changes are refused until a reading has ended in "ready". Both setters go through the same
 * guarded path, which reads the library again instead of deriving the new state from the request.
 */
import type { AccountLibrarySkill, SkillAgentAccessPort, SkillLibraryPort } from '../owner/market-ports.ts'
import { createFollowedState, type FollowedState } from './skill-operations.ts'

/** One skill of the account, and whether the agent of this page may use it. */
export interface SkillLibraryController {
  subscribe: FollowedState<SkillLibraryState>['subscribe']
  refresh(): Promise<void>
  /** These answer whether they did it. They refuse when the skill isn't as it was shown any more. */
  setAvailability(skill: AccountLibrarySkill, availability: SkillAvailability): Promise<boolean>
  setAgentAccess(skill: AccountLibrarySkill, isAllowed: boolean): Promise<boolean>
  close(): void
}

export interface SkillLibraryState {
  /** "changed": there is another version of it. "uncertain": the last request failed. */
  readonly phase: 'loading' | 'ready' | 'removed' | 'changed' | 'uncertain'
  readonly busy: boolean
  readonly skill?: AccountLibrarySkill
  /** Undefined where nobody can say or change it. */
  readonly agentEnabled?: boolean
}

type SkillAvailability = Parameters<SkillLibraryPort['setAvailability']>[1]

export function createSkillLibraryController(
  library: SkillLibraryPort,
  selected: Pick<AccountLibrarySkill, 'skillId' | 'skillVersionId'>,
  access?: SkillAgentAccessPort,
): SkillLibraryController {
  const state = createFollowedState<SkillLibraryState>({ phase: 'loading', busy: false })
  const { current, publish } = state
  const closing = new AbortController()
  const { signal } = closing

  async function read(): Promise<SkillLibraryState> {
    const skills = await library.list(signal)
    const skill = skills.find(({ skillId }) => skillId === selected.skillId)
    if (!skill) return { phase: 'removed', busy: false }
    if (skill.skillVersionId !== selected.skillVersionId) return { phase: 'changed', busy: false, skill }
    const isInUse = skill.installed && skill.enabled
    // Access is asked about only for a skill that is installed and enabled. Otherwise agentEnabled
    // stays undefined, and setAgentAccess refuses.
    const agentEnabled = access && isInUse ? await access.read(skill, signal) : undefined
    return { phase: 'ready', busy: false, skill, agentEnabled }
  }

  async function change(skill: AccountLibrarySkill, work: () => Promise<void>): Promise<boolean> {
    const { phase, busy, skill: present } = current()
    // The pointer version is compared as well as the ids: a skill shown at '1' is refused once the
    // state holds it at '2'.
    const isSame =
      present?.skillId === skill.skillId &&
      present.skillVersionId === skill.skillVersionId &&
      present.pointerVersion === skill.pointerVersion
    if (signal.aborted || busy || phase !== 'ready' || !isSame) return false
    publish({ busy: true })
    try {
      await work()
      const next = await read()
      // publish merges into the old state, and a removed skill brings no skill field. Without the
      // explicit undefined the old record would stay beside the phase "removed".
      publish({ skill: undefined, agentEnabled: undefined, ...next })
      return !signal.aborted
    } catch {
      // The skill last shown is kept. This is also reached when the work succeeded and only the
      // reading after it failed, so false doesn't prove that nothing changed.
      publish({ phase: 'uncertain', busy: false })
      return false
    }
  }

  return {
    subscribe: state.subscribe,

    async refresh() {
      if (signal.aborted || current().busy) return
      publish({ phase: 'loading', busy: true })
      try {
        const next = await read()
        publish({ skill: undefined, agentEnabled: undefined, ...next })
      } catch {
        publish({ phase: 'uncertain', busy: false })
      }
    },

    setAvailability: (skill, availability) => change(skill, () => library.setAvailability(skill, availability, signal)),

    async setAgentAccess(skill, isAllowed) {
      if (!access || current().agentEnabled === undefined) return false
      return change(skill, () => (isAllowed ? access.enable(skill, signal) : access.disable(skill, signal)))
    },

    close() {
      closing.abort()
      state.close()
    },
  }
}
