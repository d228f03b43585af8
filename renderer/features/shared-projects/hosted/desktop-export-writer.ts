import { invokeDesktopCommand } from '../../../shell/bridge/desktop-bridge.ts'
import type { ByteSink } from './ports.ts'
import type { ContentExport } from './project-export-writer.ts'

/**
 * Asks the user where to save, and writes there through the shell, which shows nothing of the file before it is whole.
 * Null when they cancel. Without a length it is an archive.
 */
export async function openDesktopExportWriter(name: string, content?: ContentExport): Promise<ByteSink | null> {
  const length = content && { contentByteLength: await content.contentByteLength }
  const opened = await ask<{ exportHandle: string } | null>('open', { name, ...length })
  if (!opened) return null
  const { exportHandle } = opened

  return {
    async write(offset, bytes) {
      const { written } = await ask<{ written: string }>('write', { exportHandle, offset: `${offset}`, bytes })
      if (written !== `${offset + BigInt(bytes.length)}`) throw new Error('PROJECT_EXPORT_RANGE_INVALID')
    },
    commit: () => ask('commit', { exportHandle }),
    abort: () => ask('abort', { exportHandle }),
  }
}

function ask<Answer>(step: string, payload: object): Promise<Answer> {
  return invokeDesktopCommand<Answer>(`agent_runtime_hosted_export_${step}`, payload)
}
