import { toSafeFileName } from '@quillstead/types/safe-file-name'
import { invokeDesktopCommand } from '../../../../shell/bridge/desktop-bridge.ts'
import type { ByteSink } from '../ports.ts'
import type { ContentExport } from './project-export-writer.ts'

/**
 * Asks the user where to save, and writes there through the shell, which shows nothing of the file before it is whole.
 * Null when they cancel. Without a length it is an archive. The proposed name may be anything: people name projects and
 * files as they like, and the shell takes only what every computer can keep.
 */
export async function openDesktopExportWriter(name: string, content?: ContentExport): Promise<ByteSink | null> {
  const length = content && { contentByteLength: await content.contentByteLength }
  const proposed = content ? toSafeFileName(name, 'content') : archiveNameOf(name)
  const opened = await invokeDesktopCommand('agent_runtime_hosted_export_open', { name: proposed, ...length })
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

const MAX_ARCHIVE_TITLE = 120

/** Archives go to any computer, so of their names only plain letters, digits and a few marks stay. */
function archiveNameOf(name: string): string {
  const title = name
    .replace(/\.tar$/, '')
    .normalize('NFKD')
    .replaceAll(/\p{M}/gu, '')
    .replaceAll(/[^A-Za-z0-9._]+/g, '-')
    .slice(0, MAX_ARCHIVE_TITLE)
    .replaceAll(/^[-._]+|[-._]+$/g, '')
  return `${title || 'project'}.tar`
}
