/** What the page of the read models can do, each with a conversation of its own. Times are in milliseconds. */
export interface ReadModelControls {
  /** How long the page works on each frame of an answer, from the record to the rows. */
  growAnswer(answers: number, frames: number): Promise<number>
  /** The longest time without a drawing while so many records come at once. */
  catchUp(records: number): Promise<number>
  /** How long opening a conversation takes, when each content needs some time. */
  open(answers: number): Promise<number>
  /** How long its contents alone take, 32 at a time. */
  readContents(answers: number): Promise<number>
}

declare global {
  interface Window {
    readModels: ReadModelControls
  }
}
