import { invokeDesktopCommand } from '../../../../shell/bridge/desktop-bridge.ts'
import type { ByteSink } from '../ports.ts'
import type { ContentExport } from './project-export-writer.ts'

/**
 * Asks the user where to save, and writes there through the shell, which shows nothing of the file before it is whole.
 * Null when they cancel. Without a length it is an archive.
 */
export async function openDesktopExportWriter(name: string, content?: ContentExport): Promise<ByteSink | null> {
  const length = content && { contentByteLength: await content.contentByteLength }
  const opened = await invokeDesktopCommand('agent_runtime_hosted_export_open', { name, ...length })
  if (!opened) return null
  const { exportHandle } = opened

  return {
    async write(offset, bytes) {
      const piece = { exportHandle, offset: `${offset}`, bytes }
      const { written } = await invokeDesktopCommand('agent_runtime_hosted_export_write', piece)
      if (written !== `${offset + BigInt(bytes.length)}`) throw new Error('PROJECT_EXPORT_RANGE_INVALID')
    },
    async commit() {
      await invokeDesktopCommand('agent_runtime_hosted_export_commit', { exportHandle })
    },
    abort: () => invokeDesktopCommand('agent_runtime_hosted_export_abort', { exportHandle }),
  }
}
