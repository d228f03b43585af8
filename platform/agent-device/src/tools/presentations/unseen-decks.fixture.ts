import { workOn } from '../../presentations/deck-work-command.ts'
import type { WorkOnDeck } from '../../presentations/deck-work.ts'
import type { AuthorDependencies } from './author-scene.ts'

/** Works on presentations in this process, and draws none: that would take most of the time. */
export const UNSEEN: Pick<AuthorDependencies, 'workOnDeck' | 'decks'> = {
  workOnDeck: (async (request) =>
    workOn(request.work === 'change' ? { ...request, drawings: undefined } : request, '')) as WorkOnDeck,
  decks: { prepare: async () => ({ problem: 'Nobody looks' }), describe: () => ({}) as never },
}
