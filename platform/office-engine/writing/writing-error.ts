/** Something that can't be written as it was asked for. The message says what to do about it. */
export class WritingError extends Error {
  override readonly name = 'WritingError'
  readonly code: WritingProblem

  constructor(code: WritingProblem, message: string) {
    super(message)
    this.code = code
  }
}

export type WritingProblem = 'unknown_page' | 'unknown_layout' | 'no_place' | 'bad_table' | 'bad_chart' | 'bad_picture'
