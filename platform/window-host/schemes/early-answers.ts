import { PAGE_ORIGIN } from '../page-origin.ts'
import type { EngineAnswer, EngineRequest } from './engine-answers.ts'
import type { AnswerRequest } from './request-answers.ts'

/** While the engine starts the shell has time to spare, and later none: the first page's answers are made ahead. */
export interface EarlyAnswers {
  /** Makes the answers for a page of the application and for the files that its document names. */
  prepare(engineUrl: string): void
  /** Each is given once, and only to a plain request. */
  take(request: EngineRequest): Promise<EngineAnswer> | undefined
}

export function createEarlyAnswers(answerRequest: AnswerRequest): EarlyAnswers {
  const answers = new Map<string, Promise<EngineAnswer>>()
  let waiting: NodeJS.Timeout | undefined

  function ask(url: string, resourceType: 'Document' | 'Other'): Promise<EngineAnswer> {
    const answer = answerRequest({ url, method: 'GET', headers: {} }, resourceType)
    answers.set(url, answer)
    // The engine's own request then meets the failure again, and has it told.
    answer.catch(() => answers.delete(url))
    return answer
  }

  function askForPage(engineUrl: string): void {
    ask(engineUrl, 'Document').then(
      ({ body }) => {
        for (const path of new Set(body.toString().match(NAMED_FILE))) void ask(PAGE_ORIGIN + path, 'Other')
      },
      () => {},
    )
    setTimeout(() => answers.clear(), LIFETIME_MS).unref()
  }

  return {
    prepare(engineUrl) {
      if (engineUrl.startsWith(`${PAGE_ORIGIN}/`)) waiting = setTimeout(askForPage, HEAD_START_MS, engineUrl).unref()
    },
    take({ url, method, headers }) {
      // The engine has been faster.
      clearTimeout(waiting)
      const answer = answers.get(url)
      answers.delete(url)
      return method === 'GET' && !new Headers(headers).has('range') ? answer : undefined
    },
  }
}

const NAMED_FILE = /(?<=\s(?:src|href)=")\/[^"]+\.(?:js|css|woff2)(?=")/g
/** For the rest of the shell's start: at the first answer Node loads what answers are made of, for 35 ms. */
const HEAD_START_MS = 60
const LIFETIME_MS = 10_000
