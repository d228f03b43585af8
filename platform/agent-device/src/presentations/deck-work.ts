import { execFile } from 'node:child_process'
import { helperArguments } from '@quillstead/desktop-host-storage/helper-process'
import type { DeckOrigin, Finding, Layout, Page } from '@quillstead/office-engine/writing/page'

/** What a process of its own does with a presentation: whoever has made the file may want to stop the device. */
export type DeckRequest = ReadDeck | ReadLayouts | ReadOrigins | ChangeDeck | LookAtDeck

interface ReadDeck {
  work: 'read'
  file: string
}

interface ReadLayouts {
  work: 'layouts'
  file: string
}

/** Which artifacts files are versions of. */
interface ReadOrigins {
  work: 'origins'
  files: readonly string[]
}

interface ChangeDeck {
  work: 'change'
  file: string
  /** Whether only its look is wanted, so that all its slides go first. */
  isNew?: boolean
  /** The .pptx that new slides are copied from. */
  template?: string
  /** The files of pictures, by the names that slides have for them. */
  pictures?: Readonly<Record<string, string>>
  edits: readonly SlideEdit[]
  /** Written into the file. */
  origin?: DeckOrigin
  /** Where the changed presentation goes. */
  output: string
  /** A folder for the pictures of what has changed. */
  drawings?: string
}

interface LookAtDeck {
  work: 'look'
  file: string
  /** What its own slides do as well is its look, and nothing to put right. */
  template?: string
  drawings: string
  /** The slides that findings are wanted of. */
  checked: readonly string[]
  /** The first slide on the sheets for a model that sees. */
  sheetsFrom?: number
}

/** Slides are named by their id, or by their number before the first of the edits. */
export interface SlideEdit {
  action: 'add' | 'set' | 'move' | 'remove'
  page_id?: string
  /** The number that the slide shall have. */
  at?: number
  page?: Page
}

export interface ReadDeckAnswer {
  pages: DraftPage[]
  origin: DeckOrigin | null
}

export type DraftPage = Page & { id: string }

export interface ChangedDeck {
  pages: DraftPage[]
  /** What couldn't be done, by the places of the edits. The others are done. */
  refused: { edit: number; message: string }[]
  /** The slides that are new or have other contents. */
  changed: string[]
  findings: Finding[]
  drawn: DrawnSlide[]
}

export interface SeenDeck {
  findings: Finding[]
  drawn: DrawnSlide[]
  /** Files with six slides each. */
  sheets: string[]
}

export interface DrawnSlide {
  id: string
  /** A PNG. */
  file: string
}

interface Answers {
  read: ReadDeckAnswer
  layouts: { layouts: Layout[] }
  origins: { origins: (DeckOrigin | null)[] }
  change: ChangedDeck
  look: SeenDeck
}

export type DeckAnswer<Work extends DeckRequest['work']> = Answers[Work]

/** Fails with a sentence for the user and the model. */
export type WorkOnDeck = <Request extends DeckRequest>(
  request: Request,
  signal: AbortSignal,
) => Promise<DeckAnswer<Request['work']>>

const HEAP_MB = 1024
const MAX_ANSWER = 64 * 1024 * 1024

/** Has the device's program do it. Nobody waits for it any more once the signal is aborted, so it ends. */
export function createDeckWork(program: string): WorkOnDeck {
  return (request, signal) =>
    new Promise((resolve, reject) => {
      const args = helperArguments(program, 'work-on-deck', HEAP_MB)
      const options = { maxBuffer: MAX_ANSWER, windowsHide: true, signal, killSignal: 'SIGKILL' } as const
      const child = execFile(process.execPath, args, options, (error, output) => {
        if (signal.aborted) return reject(signal.reason as Error)
        if (error) return reject(new DeckWorkFailure('This takes too long, or too much memory', { cause: error }))
        const answer = JSON.parse(output) as { answer: DeckAnswer<(typeof request)['work']> } | { error: string }
        if ('answer' in answer) resolve(answer.answer)
        else reject(new DeckWorkFailure(answer.error))
      })
      // It may end without having read everything.
      child.stdin?.on('error', () => {})
      child.stdin?.end(JSON.stringify(request))
    })
}

export class DeckWorkFailure extends Error {
  override readonly name = 'DeckWorkFailure'
}
