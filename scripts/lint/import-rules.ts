/*
 * Decides whether one file may import another, by the tables of import-table.ts. Files that are
 * free, such as tests and scripts, meet a single rule. All others pass three stages: what their
 * runtime may use, who may visit the imported folder, and the order of rooms within the shell, the
 * device or the page. Each stage returns a reason or null, and the first reason wins.
 */
import {
  ARTIFACT_ROOMS,
  CAPABILITIES,
  DEVICE_FOLDER,
  DEVICE_ORDER,
  FEATURE_FOLDER,
  MARKET_ROOMS,
  PAGE_FRAME,
  PAGE_FRAME_ROOMS,
  PAGE_FRAME_TOP,
  PAGE_ORDER,
  PAGE_TEXTS,
  REMOTE_CONNECTION_ROOMS,
  RUNTIMES,
  SHARED_PROJECT_ROOMS,
  SHELL_ROOMS,
  VISITORS,
  WORKBENCH_ROOMS,
} from './import-table.ts'

/** Why one file may not import the other, or null when it may. Paths begin at the repository's root. */
export function refuseImport(importer: string, imported: string): string | null {
  if (isFree(importer)) return refuseNode(importer, imported)
  return refuseRuntime(importer, imported) ?? refuseVisitor(importer, imported) ?? refuseRoom(importer, imported)
}

/**
 * Tests, fixtures, benches and scripts are free, and so are files at the root, whose paths have no
 * slash.
 */
function isFree(file: string): boolean {
  return /^(tests|scripts)\/|\.(test|fixture|bench)\.ts$/.test(file) || !file.includes('/')
}

/** The types of Node would be in the whole page. */
function refuseNode(importer: string, imported: string): string | null {
  if (!importer.startsWith('renderer/') || !/^(shell|platform)\//.test(imported)) return null
  return 'tests of the page and of Node together stand below tests/'
}

function refuseRuntime(importer: string, imported: string): string | null {
  const runtime = folderOf(importer, Object.keys(RUNTIMES))
  // A file that no runtime covers is refused, so a new folder must be entered in the table before
  // it can import anything.
  if (!runtime) return `${importer} has no place in the import table`
  const usable = RUNTIMES[runtime] ?? []
  // The runtime's own folder is not added here, so it has to be in its list for files to import
  // their neighbours.
  return isIn(imported, usable) ? null : `${runtime} may only import ${usable.join(', ')}`
}

function refuseVisitor(importer: string, imported: string): string | null {
  const guarded = folderOf(imported, Object.keys(VISITORS))
  const visitors = guarded && VISITORS[guarded]
  // Holds for importers within the guarded folder too, as only the list of visitors counts. A
  // folder without an entry is open to all.
  return !visitors || isIn(importer, visitors) ? null : `only ${visitors.join(', ')} may import ${guarded}`
}

/**
 * Only looks at imports that stay within the shell, the device or the page. What crosses between
 * them has been judged by the two stages before.
 */
function refuseRoom(importer: string, imported: string): string | null {
  if (importer.startsWith('shell/') && imported.startsWith('shell/')) return refuseShellRoom(importer, imported)
  if (importer.startsWith(DEVICE_FOLDER) && imported.startsWith(DEVICE_FOLDER)) return refuseDevice(importer, imported)
  if (!importer.startsWith('renderer/') || !imported.startsWith('renderer/')) return null
  // Files of the frame have rules of their own and skip the order of the page and its features.
  if (importer.startsWith(PAGE_FRAME)) return refuseFrameRoom(importer, imported)
  return (
    refuseLaterRoom(importer, imported, WORKBENCH_ROOMS) ??
    refuseLaterRoom(importer, imported, ARTIFACT_ROOMS) ??
    refuseLaterRoom(importer, imported, MARKET_ROOMS) ??
    refuseLaterRoom(importer, imported, REMOTE_CONNECTION_ROOMS) ??
    refuseLaterRoom(importer, imported, SHARED_PROJECT_ROOMS) ??
    refuseOrder(importer, imported) ??
    refuseFeature(importer, imported)
  )
}

function refuseShellRoom(importer: string, imported: string): string | null {
  const from = lineOf(importer, SHELL_ROOMS)
  const to = lineOf(imported, SHELL_ROOMS)
  // What stands on no line of the shell's table is treated as a capability. Capabilities may
  // import one another, but of the rooms only those listed.
  if (from === -1) {
    const usable = CAPABILITIES.mayImport
    return to === -1 || isIn(imported, usable) ? null : `a capability may only import ${usable.join(', ')}`
  }
  if (to === -1) {
    const { visitors } = CAPABILITIES
    return isIn(importer, visitors) ? null : `only ${visitors.join(', ')} may import a capability`
  }
  return from <= to ? null : 'imports in the shell only go down the import table'
}

function refuseDevice(importer: string, imported: string): string | null {
  const [own, target] = [placeIn(DEVICE_ORDER, importer), placeIn(DEVICE_ORDER, imported)]
  // The importer is named first if neither has a place.
  const unplaced = own.room === undefined ? importer : target.room === undefined ? imported : null
  if (unplaced) return `${unplaced} has no place in the device's order in the import table`
  // Within a room all is allowed. Two rooms on the same line may not import each other, since the
  // line must be a smaller one.
  return own.room === target.room || target.line < own.line
    ? null
    : 'imports in the device only go back in its order in the import table'
}

function refuseFrameRoom(importer: string, imported: string): string | null {
  const room = folderOf(importer, PAGE_FRAME_ROOMS.flat())
  if (!room) return `${importer} has no place in the import table`
  if (imported.startsWith(room)) return null
  if (!imported.startsWith(PAGE_FRAME)) {
    // Only the rooms at the top may reach the rest of the page. The room of the texts has one
    // exception, its catalogs.
    if (PAGE_FRAME_TOP.includes(room)) return null
    if (room === PAGE_TEXTS.room && imported.startsWith(PAGE_TEXTS.catalogs)) return null
    return `${room} may not import the rest of the page`
  }
  // Strictly smaller, so rooms that share a line stay apart.
  return lineOf(imported, PAGE_FRAME_ROOMS) < lineOf(importer, PAGE_FRAME_ROOMS)
    ? null
    : `${room} may only import rooms of the frame that stand above it in the import table`
}

function refuseLaterRoom(importer: string, imported: string, rooms: string[][]): string | null {
  const from = lineOf(importer, rooms)
  return from === -1 || lineOf(imported, rooms) <= from
    ? null
    : 'these rooms only import those that stand above them in the import table'
}

function refuseOrder(importer: string, imported: string): string | null {
  const from = placeInPage(importer)
  if (from === -1) return `${importer} has no place in the page's order in the import table`
  // The same line passes here. Two features that share one are kept apart by refuseFeature, which
  // runs next.
  return placeInPage(imported) <= from ? null : 'imports in the page only go back in its order in the import table'
}

function placeInPage(file: string): number {
  return placeIn(PAGE_ORDER, file).line
}

/** The longest entry for the file, and its line. */
function placeIn(order: string[][], file: string): { room?: string | undefined; line: number } {
  // Each line gives at most one entry, and the longest of them wins, so a folder listed by itself
  // takes precedence over the line of its parent.
  const [room] = order.flatMap((line) => folderOf(file, line) ?? []).toSorted((a, b) => b.length - a.length)
  return { room, line: room === undefined ? -1 : order.findIndex((line) => line.includes(room)) }
}

function refuseFeature(importer: string, imported: string): string | null {
  const [own, target] = [featureOf(importer), featureOf(imported)]
  // What is no feature, or is the importer's own, needs no further check.
  if (!target || target === own) return null
  if (own && placeInPage(own) === placeInPage(target)) return `${own} and ${target} know nothing of each other`
  // From outside, a feature's inner files can't be reached, so they may change without its users.
  return imported === `${target}index.ts` ? null : 'features are entered by their index.ts only'
}

/** The folder of the feature in which a file lies. */
function featureOf(file: string): string | undefined {
  if (!file.startsWith(FEATURE_FOLDER)) return undefined
  // Cuts after the first slash behind the feature's name and keeps that slash, as folders in the
  // table end with one. Without such a slash indexOf gives -1 and the result is empty, so the file
  // counts as part of no feature.
  return file.slice(0, file.indexOf('/', FEATURE_FOLDER.length) + 1)
}

function lineOf(file: string, lines: string[][]): number {
  // Takes the first line that fits, unlike placeIn, which looks for the longest entry. It gives -1
  // if none fits.
  return lines.findIndex((folders) => isIn(file, folders))
}

function isIn(file: string, folders: string[]): boolean {
  return folderOf(file, folders) !== undefined
}

/** Folders end with a slash; anything else names the very file. */
function folderOf(file: string, folders: string[]): string | undefined {
  return folders.find((folder) => (folder.endsWith('/') ? file.startsWith(folder) : file === folder))
}
