import { inject, type InjectionKey, provide, reactive } from 'vue'

/** What the user has begun to answer, by the question. Passwords and secrets have no place here. */
export interface UnfinishedAnswers {
  /** The answer as far as it has come. */
  of<Answer extends object>(questionId: string, begin: () => Answer): Answer
  forget(questionId: string): void
}

const ANSWERS: InjectionKey<UnfinishedAnswers> = Symbol('unfinished answers')

/**
 * From now on answers that begin below the calling component stay as long as that does: a more urgent question may take
 * the place of another one at any time.
 */
export function provideUnfinishedAnswers(): void {
  provide(ANSWERS, createUnfinishedAnswers())
}

export function useUnfinishedAnswers(): UnfinishedAnswers {
  return inject(ANSWERS, createUnfinishedAnswers, true)
}

function createUnfinishedAnswers(): UnfinishedAnswers {
  const answers = new Map<string, object>()
  return {
    of<Answer extends object>(questionId: string, begin: () => Answer) {
      const answer = (answers.get(questionId) as Answer | undefined) ?? (reactive(begin()) as Answer)
      answers.set(questionId, answer)
      return answer
    },
    forget: (questionId) => void answers.delete(questionId),
  }
}
