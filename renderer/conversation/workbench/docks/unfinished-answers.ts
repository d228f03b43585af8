import { readMember } from '@quillstead/types/untested-values'
import { inject, type InjectionKey, provide, reactive, watch } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'

/** What the user has begun to answer, by the question. It outlasts the page: passwords and secrets have no place here. */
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
      const known = answers.get(questionId) as Answer | undefined
      const answer = known ?? (reactive(resume(begin(), readKept().get(questionId))) as Answer)
      answers.set(questionId, answer)
      watch(answer, () => {
        if (answers.get(questionId) === answer) keep(questionId, answer)
      })
      return answer
    },
    forget(questionId) {
      answers.delete(questionId)
      keep(questionId, undefined)
    },
  }
}

const ITEM = 'quillstead.unfinished-answers'
/** Nobody says when a question has been settled elsewhere. */
const MAX_KEPT = 20

/** As it was left, in whatever still belongs to such an answer. */
function resume<Answer extends object>(begun: Answer, kept: unknown): Answer {
  const fields = Object.entries(begun).map(([name, value]) => {
    const former = readMember(kept, name)
    const isAlike = typeof former === typeof value && Array.isArray(former) === Array.isArray(value)
    return [name, isAlike ? former : value]
  })
  return Object.fromEntries(fields) as Answer
}

function keep(questionId: string, answer: object | undefined): void {
  const kept = readKept()
  if (!answer && !kept.has(questionId)) return
  kept.delete(questionId)
  if (answer) kept.set(questionId, answer)
  try {
    localStorage.setItem(ITEM, JSON.stringify([...kept].slice(-MAX_KEPT)))
  } catch (error) {
    getLogger('UnfinishedAnswers').warn('An answer stays only as long as its page', error)
  }
}

/** The oldest is the first. */
function readKept(): Map<string, unknown> {
  try {
    return new Map(JSON.parse(localStorage.getItem(ITEM) ?? '[]') as [string, unknown][])
  } catch {
    return new Map()
  }
}
