/*
 * Plays one successful export and one failed one against a scripted `call`, checking that success
 * is silent and failure is both shown and recorded.
 */
import { expect, test, vi } from 'vitest'
import { capabilityUnavailable } from '../errors.ts'
import { createDiagnosticsExportAction } from './export-action.ts'

test('the export offers the collected report, and tells the user when that fails', async () => {
  // Answered in order: first the collection, then the export that needs its id.
  const call = vi
    .fn()
    .mockResolvedValueOnce({ report: { id: 'report' } })
    .mockResolvedValueOnce({ saved: false })
  const dialogs = { notice: vi.fn() }
  const record = vi.fn()
  const exportReport = createDiagnosticsExportAction({ call, dialogs, record, language: async () => 'zh' })
  await exportReport()
  expect(call).toHaveBeenLastCalledWith({ op: 'export', id: 'report' })
  expect(dialogs.notice).not.toHaveBeenCalled()

  // Rejects the collection, so no export follows.
  call.mockRejectedValueOnce(capabilityUnavailable('Diagnostic reports'))
  await exportReport()
  // The title proves that the notice follows the interface's language.
  expect(dialogs.notice.mock.calls).toEqual([[null, expect.objectContaining({ title: '诊断日志' })]])
  expect(record).toHaveBeenCalledOnce()
  expect(record.mock.lastCall![0]).toMatchObject({ phase: 'failed', code: 'CAPABILITY_UNAVAILABLE' })
})
