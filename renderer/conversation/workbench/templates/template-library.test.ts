/*
 * Runs the template library, the import and the preview against a scripted catalog, with fake
 * timers in place of real waiting. Each composable is created inside `scope`, so stopping the
 * scope ends its polling. The tests move the clock by exact amounts and count the catalog's calls,
 * which pins down the pace of reading as well as the results. Changing those intervals in the
 * composables means changing the numbers here.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope, nextTick, reactive } from 'vue'
import type { TemplateScope } from './template-cards.ts'
import { scriptedCatalog, templateId, templateReply } from './templates.fixture.ts'
import { usePresentationTemplateLibrary } from './use-presentation-template-library.ts'
import { useTemplateImport } from './use-template-import.ts'
import { useTemplatePreview } from './use-template-preview.ts'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
})
afterEach(() => {
  // The scope goes first, so that its timers are cleared while the fake clock that made them is
  // still in place.
  scope.stop()
  vi.useRealTimers()
})

test('reads while it shows, more often while a template is made, and shows at once what it had', async () => {
  const catalog = scriptedCatalog({ items: [templateReply(1, { compilation: { status: 'running' } })] })
  const { library, shown } = openLibrary(catalog)
  // Moves no time, but lets the first read's promises settle.
  await vi.advanceTimersByTimeAsync(0)
  expect(library.items.value).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(2500)
  expect(catalog.list).toHaveBeenCalledTimes(2)
  // The third read, at 5,000 ms, finds the template finished. From then on the pace is slower:
  // another 14,999 ms bring no further call.
  catalog.lists.items = [templateReply(1)]
  await vi.advanceTimersByTimeAsync(2500)
  await vi.advanceTimersByTimeAsync(14_999)
  expect(catalog.list).toHaveBeenCalledTimes(3)

  // Twice the slow interval passes without a read while the library is hidden.
  shown.active = false
  await vi.advanceTimersByTimeAsync(30_000)
  expect(catalog.list).toHaveBeenCalledTimes(3)
  shown.active = true
  await nextTick()
  expect(library.items.value).toHaveLength(1)
  // The items are there although the new read is still under way.
  expect(library.loading.value).toBe(true)
})

test('asks once for what is typed in a row', async () => {
  const catalog = scriptedCatalog()
  const { shown } = openLibrary(catalog)
  await vi.advanceTimersByTimeAsync(0)
  // The queries change at 0, 200 and 400 ms. Each change restarts the wait, so nothing is asked in
  // between, and by 620 ms a single question has gone out for the last text, trimmed to `roof`.
  for (const query of ['r', 'ro', 'roof ']) {
    shown.query = query
    await vi.advanceTimersByTimeAsync(200)
  }
  await vi.advanceTimersByTimeAsync(20)
  expect(catalog.list.mock.calls.map(([query]) => query)).toEqual([
    { scope: 'all', q: '' },
    { scope: 'all', q: 'roof' },
  ])
})

test('shows nothing any more to whoever may not see it, and keeps what it has when the service fails', async () => {
  const catalog = scriptedCatalog({ items: [templateReply(1)] })
  const { library } = openLibrary(catalog)
  await vi.advanceTimersByTimeAsync(0)
  // An ordinary failure sets the error but leaves the template on the shelf.
  catalog.list.mockRejectedValueOnce(new Error('Down'))
  await library.refresh()
  expect([library.items.value.length, library.error.value]).toEqual([1, 'Down'])
  // Only the jobs are refused here, yet the templates go as well: a 403 from either read means
  // that this reader may see none of it.
  catalog.imports.mockRejectedValueOnce(Object.assign(new Error('Forbidden'), { status: 403 }))
  await vi.advanceTimersByTimeAsync(5000)
  expect([library.items.value.length, library.error.value]).toEqual([0, 'Forbidden'])
})

test('sends one of two quick presses, and takes the answer', async () => {
  const catalog = scriptedCatalog({ jobs: [{ job_id: 'job', status: 'failed' }] })
  const { library } = openLibrary(catalog)
  await vi.advanceTimersByTimeAsync(0)
  const [job] = library.jobs.value
  // Held back by hand, so that both presses happen while the first is still unanswered.
  const answer = Promise.withResolvers<object>()
  catalog.retryImport.mockReturnValueOnce(answer.promise as Promise<Record<string, unknown>>)
  const pressed = [library.operate(job!, 'retryImport'), library.operate(job!, 'retryImport')]
  expect(library.busyJob.value).toBe('job')
  // A later read of the jobs never answers, so the `pending` below can only come from the reply to
  // the retry itself.
  catalog.imports.mockReturnValue(new Promise(() => {}))
  answer.resolve({ status: 'pending' })
  await Promise.all(pressed)
  expect(catalog.retryImport).toHaveBeenCalledTimes(1)
  expect([library.jobs.value[0]?.status, library.busyJob.value]).toEqual(['pending', ''])
})

test('imports presentations only, whatever the case of their names', async () => {
  const catalog = scriptedCatalog()
  const onDone = vi.fn()
  const files = scope.run(() =>
    useTemplateImport({ catalog: () => catalog, disabled: () => false, failure: String, onDone }),
  )!
  // Refused by its name alone: the error is set at once and the catalog is never called.
  expect(files.importFile(new File([], 'roof.ppt'))).toBe(false)
  expect(files.error.value).not.toBe('')
  expect(catalog.import).not.toHaveBeenCalled()
  expect(files.importFile(new File([], 'Roof.PPTX'))).toBe(true)
  // The name is shown without its extension, and the earlier error is cleared as soon as a file is
  // accepted.
  expect([files.uploadName.value, files.error.value]).toEqual(['Roof', ''])
  await vi.advanceTimersByTimeAsync(0)
  expect(onDone).toHaveBeenCalledTimes(1)
  // Back to `undefined` and not to an empty string, which a card would still take for an upload.
  expect(files.uploadName.value).toBeUndefined()
})

test('keeps a preview when it cannot be refreshed, takes none of another template, and stops when it closes', async () => {
  const catalog = scriptedCatalog()
  // Out of order on purpose: the preview has to sort the pages by number.
  const pages = [2, 1].map((page_number) => ({ page_number, status: 'ready', converted: { url: 'https://a.example' } }))
  catalog.preview.mockImplementation(async (template_id) => ({ template_id, name: 'Roof', pages }))
  const { preview, hasFailed } = scope.run(() =>
    useTemplatePreview(() => ({ templateId: templateId(1), identity: 'mara', catalog })),
  )!
  await vi.advanceTimersByTimeAsync(0)
  expect(preview.value?.pages.map((page) => page.page_number)).toEqual([1, 2])
  // An answer about another template counts as a failed read, so `Roof` stays and `hasFailed`
  // turns true.
  catalog.preview.mockResolvedValueOnce({ template_id: templateId(2), name: 'Door', pages: [] })
  await vi.advanceTimersByTimeAsync(15_000)
  expect([preview.value?.name, hasFailed.value]).toEqual(['Roof', true])
  // After a failure the next read comes within 5,000 ms, sooner than the 15,000 ms waited before.
  await vi.advanceTimersByTimeAsync(5000)
  expect(hasFailed.value).toBe(false)
  scope.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  // The three calls are the first read, the mismatched one and the one that recovered. The minute
  // after the stop adds none.
  expect(catalog.preview).toHaveBeenCalledTimes(3)
})

/**
 * The library gets getters over a reactive object, so a test changes the view by assigning to
 * `shown`. Must run after `beforeEach` has made the scope.
 */
function openLibrary(catalog: ReturnType<typeof scriptedCatalog>) {
  const shown = reactive({ active: true, scope: 'all' as TemplateScope, query: '' })
  const library = scope.run(() =>
    usePresentationTemplateLibrary({
      active: () => shown.active,
      identity: () => 'mara',
      catalog: () => catalog,
      scope: () => shown.scope,
      query: () => shown.query,
      disabled: () => false,
      // Passes the bare message through, which is why the tests can compare the error with `Down`
      // and `Forbidden`.
      failure: (error) => (error as Error).message,
    }),
  )!
  return { library, shown }
}
