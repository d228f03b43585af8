/*
 * Opens the archive of an ended sharing and writes its files to a tar on the desktop. Reading and
 * exporting are separate actions with their own state, and they share the archive that open has
 * put in place, so exportFiles needs a successful open first. The archive is closed when the scope
 * ends or another one replaces it.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import { openDesktopExportWriter } from '../hosted/files/desktop-export-writer.ts'
import { useSingleAction } from '../use-single-action.ts'
import type { ReviewedFile } from './project-sharing-client.ts'
import { type RetainedArchive, RetainedArchiveReader } from './retained-archive.ts'
import type { SharingDevice } from './sharing-device.ts'

/** The files that were kept when sharing ended: to look at, and to export. */
export function useRetainedArchive(workspaceId: string, operationId: string, device: SharingDevice) {
  const reading = useSingleAction('sharedProject.archiveUnavailable')
  const exporting = useSingleAction('sharedProject.archiveExportFailed')
  const archive = shallowRef<RetainedArchive>()
  const entries = shallowRef<ReviewedFile[]>([])
  const progress = ref('')
  onScopeDispose(() => archive.value?.close())

  function open(): Promise<void> {
    return reading.run(async (signal) => {
      await device.ready('project_sharing:archive')
      const codec = await device.loadCodec()
      const opened = await new RetainedArchiveReader(device.send, codec).open(workspaceId, operationId)
      // An archive that arrives after the abort is not stored anywhere, so it has to be closed
      // here.
      if (signal.aborted) return opened.close()
      // The former archive is closed only now, so a failed attempt leaves it usable.
      archive.value?.close()
      archive.value = opened
      entries.value = opened.entries()
    })
  }

  function exportFiles(): Promise<void> {
    return exporting.run(async (signal) => {
      const destination = await openDesktopExportWriter(`shared-project-${workspaceId}.tar`)
      // Without a destination the export ends quietly, with neither a notice nor an error.
      if (!destination) return
      if (signal.aborted) return destination.abort()
      try {
        await archive.value!.export(destination, {
          signal,
          progress: (done, total) => void (progress.value = `${done} / ${total}`),
        })
        exporting.notice.value = translate('sharedProject.archiveExported')
      } finally {
        // Cleared on failure and abort too, or the last count would stay on the screen.
        progress.value = ''
      }
    })
  }

  return { reading, exporting, archive, entries, progress, open, exportFiles }
}
