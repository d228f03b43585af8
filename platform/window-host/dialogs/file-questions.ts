import type { FileFilter } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { Window } from '../windows/window.ts'

/** Asks for files with the engine's own chooser. [] when the user cancels or the page goes away meanwhile. */
export async function chooseFiles(
  window: Window,
  { many = false, filters = [] }: { many?: boolean; filters?: FileFilter[] },
): Promise<string[]> {
  const extensions = filters.flatMap((filter) => filter.extensions)
  const accept = extensions.includes('*') ? '' : extensions.map((extension) => `.${extension}`).join()
  try {
    const { session, result } = await window.page.evaluateAside(`chooseFiles(${JSON.stringify(accept)}, ${many})`)
    return await readPaths(session, result.objectId!)
  } catch (error) {
    if (window.isDestroyed() || isInterrupted(error)) return []
    throw error
  }
}

/** A page learns no paths, but the protocol does. */
async function readPaths(session: DevtoolsSession, filesId: string): Promise<string[]> {
  const { result: members } = await session.send('Runtime.getProperties', { objectId: filesId, ownProperties: true })
  const files = members.flatMap(({ value }) => (value?.className === 'File' && value.objectId ? [value.objectId] : []))
  const infos = await Promise.all(files.map((objectId) => session.send('DOM.getFileInfo', { objectId })))
  await session.send('Runtime.releaseObject', { objectId: filesId })
  return infos.map(({ path }) => path)
}

function isInterrupted(error: unknown): boolean {
  return error instanceof Error && /navigated|destroyed|Promise was collected/.test(error.message)
}
