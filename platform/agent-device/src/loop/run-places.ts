import type { RunSheet } from '../ledger/run-journal.ts'
import type { Workplace } from '../tool-contract/workplace.ts'
import type { Workplaces } from '../tool-contract/workplaces.ts'

/** Where runs work: in folders of the user, or on a copy of a shared project's files. */
export interface RunPlaces {
  /** Waits until the run may begin there. Answers how to leave again, for others to come. */
  enter(sheet: RunSheet, signal: AbortSignal): Promise<() => void>
  find(sheet: RunSheet): Promise<Workplace>
  /** Comes before whatever lets go of a run. Only then does the conversation say that something is done. */
  settle(sheet: RunSheet): Promise<void>
}

/** For work that members of a shared project begin. Without a place for it none goes on. */
export function createRunPlaces(workplaces: Workplaces, shared: RunPlaces | undefined): RunPlaces {
  const own: RunPlaces = {
    enter: () => Promise.resolve(() => {}),
    find: ({ workspaceId }) => workplaces.find(workspaceId),
    settle: () => Promise.resolve(),
  }
  const placesOf = ({ isShared }: RunSheet): RunPlaces => {
    if (!isShared) return own
    if (!shared) throw new Error('Nobody has a place for the work on shared projects')
    return shared
  }
  return {
    enter: async (sheet, signal) => placesOf(sheet).enter(sheet, signal),
    find: async (sheet) => placesOf(sheet).find(sheet),
    settle: async (sheet) => placesOf(sheet).settle(sheet),
  }
}
