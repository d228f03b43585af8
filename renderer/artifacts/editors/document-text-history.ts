import {
  applyPatch,
  applyPatches,
  invertPatch,
  invertPatches,
  movePatch,
  movePatches,
  patchBetween,
  patchesBetween,
  type TextPatch,
} from '../../shell/text/text-patch.ts'

const MAX_HISTORY_BYTES = 8 * 1024 * 1024
const MAX_HISTORY_ENTRIES = 200

/** The text of a document, and the steps that led to it, whichever editor they were made in. */
export class DocumentTextHistory {
  readonly undoStack: TextPatch[] = []
  readonly redoStack: TextPatch[] = []
  /** Of the steps that can be undone. */
  historyBytes = 0
  readonly maxHistoryBytes: number
  readonly maxHistoryEntries: number
  private value: string

  constructor(text = '', maxHistoryBytes = MAX_HISTORY_BYTES, maxHistoryEntries = MAX_HISTORY_ENTRIES) {
    this.value = text
    this.maxHistoryBytes = maxHistoryBytes
    this.maxHistoryEntries = maxHistoryEntries
  }

  get sourceText(): string {
    return this.value
  }

  get canUndo(): boolean {
    return this.undoStack.length > 0
  }

  get canRedo(): boolean {
    return this.redoStack.length > 0
  }

  /** Answers whether the text has changed. */
  commit(text: string): boolean {
    if (text === this.value) return false
    this.addUndoStep(patchBetween(this.value, text))
    this.value = text
    this.redoStack.length = 0
    this.trimHistory()
    return true
  }

  /**
   * A text from outside is no step. Those before it still lead back, and leave standing what has come, as far as they have
   * changed other places. `shown` is the text before it, with what is no step yet.
   */
  replaceExternal(text: string, shown = this.value): boolean {
    if (text === shown) return false
    const unsettled = invertPatches(patchesBetween(this.value, shown))
    const change = movePatches(patchesBetween(shown, text), unsettled)
    if (change) this.value = applyPatches(this.value, change)
    else this.value = text
    this.followSteps(this.undoStack, change, invertPatch)
    this.followSteps(this.redoStack, change, (patch) => patch)
    this.historyBytes = this.undoStack.reduce((bytes, patch) => bytes + sizeOf(patch), 0)
    return true
  }

  undo(): boolean {
    const patch = this.undoStack.pop()
    if (!patch) return false
    this.value = applyPatch(this.value, invertPatch(patch))
    this.historyBytes -= sizeOf(patch)
    this.redoStack.push(patch)
    return true
  }

  redo(): boolean {
    const patch = this.redoStack.pop()
    if (!patch) return false
    this.value = applyPatch(this.value, patch)
    this.addUndoStep(patch)
    this.trimHistory()
    return true
  }

  /** The newest step stays, however large it is. */
  trimHistory(): void {
    while (
      this.undoStack.length > this.maxHistoryEntries ||
      (this.historyBytes > this.maxHistoryBytes && this.undoStack.length > 1)
    ) {
      this.historyBytes -= sizeOf(this.undoStack.shift()!)
    }
  }

  /** From the next step on. `turn` gives what a step changes in the text before it, and the step again. */
  private followSteps(steps: TextPatch[], change: TextPatch[] | undefined, turn: (patch: TextPatch) => TextPatch) {
    let others = change
    for (let place = steps.length - 1; place >= 0; place--) {
      const step = turn(steps[place]!)
      const moved = others && movePatch(step, others)
      others = others && movePatches(others, [step])
      if (!moved) return void steps.splice(0, place + 1)
      steps[place] = turn(moved)
    }
  }

  private addUndoStep(patch: TextPatch): void {
    this.undoStack.push(patch)
    this.historyBytes += sizeOf(patch)
  }
}

/** As the engine keeps texts that hold more than Latin letters. */
function sizeOf({ removed, inserted }: TextPatch): number {
  return 2 * (removed.length + inserted.length)
}
