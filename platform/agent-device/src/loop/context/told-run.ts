import type { Round } from '../providers/model-format.ts'

/** What a model is told of one message and of the work on it. */
export interface ToldRun {
  runId: string
  messageId: string
  message: ToldPart[]
  rounds: ToldRound[]
  /** Older things are left out before it, or right after its message. */
  hasGap: boolean
  /** What is known of the run, told or left out. */
  knownRounds: number
  knownReplies: Set<string>
}

export type ToldPart = ToldText | ToldPicture

export interface ToldText {
  text: string
  /** How the model gets at the whole, should the text have to be shortened. */
  rest: string
}

export interface ToldPicture {
  /** Of its content. */
  id: string
  mediaType: string
  width: number
  height: number
  /** Pictures are too large to be kept in memory. */
  read(): Promise<Uint8Array>
}

export interface ToldRound extends Round {
  calls: readonly (Round['calls'][number] & Pick<ToldText, 'rest'>)[]
}

/** In bytes, as far as providers count them. */
export function sizeOf(run: ToldRun): number {
  return run.rounds.map(sizeOfRound).reduce(add, sizeOfMessage(run))
}

/** Providers count pixels, whatever the file takes: some 750 make a token, and that is about 4 bytes of text. */
const PIXELS_PER_BYTE = 750 / 4

export function sizeOfMessage({ message }: ToldRun): number {
  return message
    .map((part) => ('text' in part ? Buffer.byteLength(part.text) : (part.width * part.height) / PIXELS_PER_BYTE))
    .reduce(add, 0)
}

/** Rounds never change, and counting one means writing it out. */
const roundSizes = new WeakMap<Round, number>()

export function sizeOfRound(round: Round): number {
  let size = roundSizes.get(round)
  if (size === undefined) {
    const { text, calls, original } = round
    const said = original ?? [text, ...calls.map((call) => call.arguments)]
    size = calls.map(({ result }) => Buffer.byteLength(result)).reduce(add, Buffer.byteLength(JSON.stringify(said)))
    roundSizes.set(round, size)
  }
  return size
}

export function add(one: number, other: number): number {
  return one + other
}
