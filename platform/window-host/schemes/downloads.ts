import { constants } from 'node:fs'
import { copyFile, link, mkdir, rm } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import type { DevtoolsSession } from '../devtools/session.ts'

const MAX_NAME_BYTES = 255
/** Longer ones are no endings. */
const MAX_ENDING = 32

/**
 * Saves what pages download. The engine by itself would write over a file of the same name, so it uses a name of its
 * own, and the finished file then takes the first free one.
 */
export function saveDownloads(engine: DevtoolsSession, folder: string, log: Pick<Console, 'warn'>): void {
  const names = new Map<string, string>()

  engine.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
    names.set(guid, basename(suggestedFilename) || 'download')
  })
  engine.on('Browser.downloadProgress', ({ guid, state }) => {
    const name = names.get(guid)
    if (!name || state === 'inProgress') return
    names.delete(guid)
    if (state !== 'completed') return
    moveToFreeName(join(folder, guid), folder, name).catch((error: unknown) =>
      log.warn('[window-host] a download kept its provisional name', error),
    )
  })
  mkdir(folder, { recursive: true })
    .then(() =>
      engine.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: folder,
        eventsEnabled: true,
      }),
    )
    .catch(complainUnlessGone(log))
}

/** "report.pdf", then "report (1).pdf" and so on, and no longer than file systems allow. Answers the path. */
export async function moveToFreeName(source: string, folder: string, fileName: string): Promise<string> {
  // The start of the application does without this module.
  const { firstBytes } = await import('@quillstead/desktop-host-storage/durable-files')
  const { ext } = parse(fileName)
  // After "Dr. " there may be a whole title.
  const ending = ext.length > MAX_ENDING ? '' : ext
  const name = fileName.slice(0, fileName.length - ending.length)
  for (let count = 0; ; count += 1) {
    const end = (count ? ` (${count})` : '') + ending
    const target = join(folder, firstBytes(name, MAX_NAME_BYTES - Buffer.byteLength(end)) + end)
    if (await putWhereFree(source, target)) {
      await rm(source)
      return target
    }
  }
}

/** Answers false when the name is taken. Nothing in between can take it, unlike after a look and a rename. */
async function putWhereFree(source: string, target: string): Promise<boolean> {
  try {
    await link(source, target).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') throw error
      // Some file systems know no links.
      return copyFile(source, target, constants.COPYFILE_EXCL)
    })
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
