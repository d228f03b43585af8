import { computed, onBeforeUnmount, shallowRef, triggerRef, watch } from 'vue'
import { parseDelimitedText, serializeDelimitedTable, type DelimitedTable } from '../formats/delimited-text.ts'
import { wordFormatFailure } from '../formats/failure-words.ts'
import { FormatFailure } from '../formats/format-failure.ts'
import { DocumentTextHistory } from './document-text-history.ts'

export interface DelimitedTableOptions {
  text(): string
  source(): 'csv' | 'tsv'
  editable(): boolean
  onWrite(text: string): void
}

/** Writing these takes longer than a frame, so it waits for a pause. */
const MIN_SLOW_LENGTH = 1_000_000
const WRITE_DELAY_MS = 300

/** The table that a text describes, and the ways to change it. Each change writes the whole text. */
export function useDelimitedTable(options: DelimitedTableOptions) {
  const table = shallowRef<DelimitedTable>()
  /** For the user; empty when all is well. */
  const failure = shallowRef('')
  const rowCount = computed(() => table.value?.rows.length ?? 0)
  const columnCount = computed(() => (table.value?.rows ?? []).reduce((most, row) => Math.max(most, row.length), 1))

  /** All that is typed into a cell, until it is left, is one step. */
  const history = new DocumentTextHistory(options.text())
  let latest = options.text()
  /** The text of the last write, until the host hands it back. */
  let pendingEcho: string | undefined
  let delayed: { timer: ReturnType<typeof setTimeout>; cell: CellEdit } | undefined

  interface CellEdit {
    row: number
    column: number
    before: string
    text: string
  }

  watch(options.text, (text) => {
    const isEcho = text === pendingEcho
    pendingEcho = undefined
    if (isEcho) return
    latest = text
    history.replaceExternal(text)
    const typed = delayed?.cell
    clearTimeout(delayed?.timer)
    delayed = undefined
    read()
    // What was being typed meanwhile goes into the new text, where that has the same in its place.
    if (typed && textAt(typed.row, typed.column) === typed.before) editCell(typed.row, typed.column, typed.text)
  })
  watch(options.source, read)
  onBeforeUnmount(flush)
  read()

  function read() {
    try {
      table.value = parseDelimitedText(latest, options.source() === 'tsv' ? '\t' : ',')
      failure.value = ''
    } catch (error) {
      table.value = undefined
      failure.value = error instanceof FormatFailure ? wordFormatFailure(error) : String(error)
    }
  }

  function textAt(row: number, column: number): string {
    return table.value?.rows[row]?.[column] ?? ''
  }

  function editCell(row: number, column: number, text: string) {
    const cells = table.value?.rows[row]
    if (!cells || !options.editable()) return
    const before =
      delayed?.cell.row === row && delayed.cell.column === column ? delayed.cell.before : textAt(row, column)
    const padded = Array.from({ length: Math.max(cells.length, column + 1) }, (_, index) => cells[index] ?? '')
    table.value!.rows[row] = padded.with(column, text)
    triggerRef(table)
    if (options.text().length < MIN_SLOW_LENGTH) return write()
    clearTimeout(delayed?.timer)
    delayed = { timer: setTimeout(write, WRITE_DELAY_MS), cell: { row, column, before, text } }
  }

  /** Changes the rows in place. */
  function change(edit: (rows: string[][]) => void) {
    if (!table.value || !options.editable()) return
    endStep()
    edit(table.value.rows)
    triggerRef(table)
    write()
    endStep()
  }

  function write() {
    clearTimeout(delayed?.timer)
    delayed = undefined
    if (table.value) hand(serializeDelimitedTable(table.value))
  }

  function hand(text: string) {
    latest = text
    pendingEcho = text
    options.onWrite(text)
  }

  /** Writes now what would be written in a moment. */
  function endStep() {
    flush()
    history.commit(latest)
  }

  function flush() {
    if (delayed) write()
  }

  function step(take: () => boolean) {
    if (!options.editable()) return
    endStep()
    if (!take()) return
    hand(history.sourceText)
    read()
  }

  return {
    table,
    failure,
    rowCount,
    columnCount,
    editCell,
    endStep,
    undo: () => step(() => history.undo()),
    redo: () => step(() => history.redo()),
    addRow: () => change((rows) => void rows.push(Array.from({ length: columnCount.value }, () => ''))),
    deleteRow(row: number) {
      if (rowCount.value > 1) change((rows) => void rows.splice(row, 1))
    },
    addColumn: () => change((rows) => rows.forEach((cells, row) => (rows[row] = [...cells, '']))),
    deleteColumn(column: number) {
      if (columnCount.value <= 1) return
      change((rows) => {
        for (const [row, cells] of rows.entries()) if (column < cells.length) rows[row] = cells.toSpliced(column, 1)
      })
    },
  }
}
