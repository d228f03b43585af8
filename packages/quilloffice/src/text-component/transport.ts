/** The version of the text engine that frames are made for, and that the module has to report. */
export const ENGINE_VERSION = 0x0e0500

/** A kind of work, with its limits. Lengths are counted in words. */
export interface TextOperation {
  /** The function of the module. */
  entry: string
  /** The first word of a frame: "QOSB", "QOMB", "QOOB" or "QOCB" as bytes. */
  magic: number
  hasLanguage: boolean
  maxRuns: number
  maxFrame: number
  request: readonly [min: number, max: number]
  /** Of one run. */
  minReply: number
  /** Of all runs, with what stands around them. */
  maxReply: number
}

const MAX_SHAPE_WORDS = 2_200_000
/** Of outlines and carets, which ask about the same things. */
const GLYPHS = {
  hasLanguage: false,
  maxRuns: 64,
  maxFrame: 4 + 64 * 137 + 4096,
  request: [8, 392],
  minReply: 6,
} as const

export const SHAPE: TextOperation = {
  entry: '_qo_hb_shape',
  magic: 0x514f5342,
  hasLanguage: true,
  maxRuns: 256,
  maxFrame: MAX_SHAPE_WORDS,
  request: [13, MAX_SHAPE_WORDS],
  minReply: 8,
  maxReply: 2 + 256 * 9 + 262_144 * 7,
}
export const MEASURE: TextOperation = {
  entry: '_qo_hb_measure_font',
  magic: 0x514f4d42,
  hasLanguage: false,
  maxRuns: 256,
  maxFrame: 41_732,
  request: [6, 162],
  minReply: 6,
  maxReply: 2 + 256 * (1 + 6 + 28 * 3),
}
export const OUTLINE: TextOperation = {
  ...GLYPHS,
  entry: '_qo_hb_outline_font',
  magic: 0x514f4f42,
  maxReply: 2 + 64 * 7 + 4096 * 3 + 262_144 * 7,
}
export const CARET: TextOperation = {
  ...GLYPHS,
  entry: '_qo_hb_caret_font',
  magic: 0x514f4342,
  maxReply: 2 + 64 * 7 + 4096 * 66,
}

const HEADER = 4

export interface TextRun {
  /** Empty when the operation has none. */
  language: Uint8Array
  request: Uint32Array
}

export function requireFrame(frame: Uint32Array, { magic, maxRuns, maxFrame }: TextOperation): void {
  const isFrame =
    frame.length >= HEADER &&
    frame.length <= maxFrame &&
    frame[0] === magic &&
    frame[1] === 1 &&
    frame[2] === ENGINE_VERSION &&
    frame[3]! <= maxRuns
  if (!isFrame) throw new Error('Invalid shaping transport frame')
}

/** One run after the other, so a mistake in a later one doesn't keep the earlier ones from being worked on. */
export function* runsOf(frame: Uint32Array, { hasLanguage, request }: TextOperation): Generator<TextRun> {
  let at = HEADER
  for (let run = 0; run < frame[3]!; run += 1) {
    const lengths = hasLanguage ? 2 : 1
    if (at + lengths > frame.length) throw new Error('Truncated shaping transport')
    const languageLength = hasLanguage ? frame[at]! : 0
    const requestLength = frame[at + lengths - 1]!
    const start = at + lengths + languageLength
    const isLanguage = !hasLanguage || (languageLength >= 1 && languageLength <= MAX_LANGUAGE)
    const isRequest = requestLength >= request[0] && requestLength <= request[1]
    if (!isLanguage || !isRequest || start + requestLength > frame.length) {
      throw new Error('Invalid shaping transport lengths')
    }
    const language = frame.subarray(at + lengths, start)
    if (!language.every(isLanguageByte)) throw new Error('Invalid shaping language bytes')
    at = start + requestLength
    yield { language: Uint8Array.from(language), request: frame.subarray(start, at) }
  }
  if (at !== frame.length) throw new Error('Trailing shaping request words')
}

export const MAX_LANGUAGE = 255

/** Letters, digits and the hyphen, as in "zh-Hans". */
function isLanguageByte(word: number): boolean {
  return word < 128 && /[a-z\d-]/i.test(String.fromCharCode(word))
}
