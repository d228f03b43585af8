import * as fc from 'fast-check'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { useDelimitedTable } from '../editors/use-delimited-table.ts'
import { QuillsteadArtifactSaveConflictError } from '../files/save-failure.ts'
import { editFile } from './edited-file.fixture.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue(undefined)
  setActivePinia(createPinia())
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const HEADING = 'room,who\nhall,Tom\n'

test('two windows that begin a row at the same time each fill one of their own', async () => {
  const pauses = fc.array(fc.integer({ min: 10, max: 900 }), { minLength: 6, maxLength: 6 })
  const hand = fc.tuple(fc.nat(300), pauses, fc.nat(1))
  const property = fc.property(fc.tuple(hand, hand), async (hands) => {
    const file = { text: HEADING, tell: new Set<() => void>() }
    const open = hands.map(([delay]) => openWindow(file, delay))
    const written = hands.map(([, waits, column], hand) => writeRow(open[hand]!, 'ab'[hand]!, waits, column))
    await vi.advanceTimersByTimeAsync(20_000)
    await Promise.all(written)
    for (const { app } of open) app.unmount()
    expect(file.text.slice(HEADING.length).split('\n').toSorted()).toEqual(['', 'a00,a10', 'b00,b10'])
  })
  await fc.assert(property, { numRuns: 300 })
})

interface SharedFile {
  text: string
  /** Tells each window that another one has written. */
  tell: Set<() => void>
}

/** A table in a window that hears of the other's saves after a while. */
function openWindow(file: SharedFile, delay: number) {
  let known = ''
  let table!: ReturnType<typeof useDelimitedTable>
  const cursor = { row: 0 }
  const { app, editing } = editFile({
    units: () => ({ cellsBetween: ',' }),
    onConflict: read,
    async saveText(text) {
      if (file.text !== known) throw new QuillsteadArtifactSaveConflictError('')
      file.text = known = text
      for (const tell of file.tell) if (tell !== hear) tell()
    },
    show(shown) {
      table = useDelimitedTable({
        text: () => shown.text.value,
        source: () => 'csv',
        editable: () => true,
        onWrite: shown.change,
        onRead: (placeOf) => void (cursor.row = placeOf(cursor.row)),
      })
    },
  })
  const hear = () => void setTimeout(() => void read(), delay)
  async function read() {
    await editing.hold()
    known = file.text
    await editing.show(known)
  }
  file.tell.add(hear)
  void read()
  return { app, cursor, table }
}

/** Letter by letter, from either column on. */
async function writeRow(
  { table, cursor }: ReturnType<typeof openWindow>,
  hand: string,
  waits: number[],
  first: number,
): Promise<void> {
  await vi.advanceTimersByTimeAsync(0)
  table.addRow()
  await nextTick()
  cursor.row = table.rowCount.value - 1
  for (const [at, wait] of waits.entries()) {
    await new Promise((resolve) => setTimeout(resolve, wait))
    const column = at < 3 ? first : 1 - first
    const cell = table.table.value!.rows[cursor.row]![column]!
    table.editCell(cursor.row, column, cell + [hand, column, 0][at % 3])
  }
}
