import { isJsonObject } from '@quillstead/types/json-object'

/** The packaged application, as far as the resolution needs it. Paths are relative, with forward slashes. */
export interface PackagedFiles {
  files: ReadonlySet<string>
  read(path: string): string
}

/**
 * Finds the file that a specifier of one of the in-house host packages names inside the packaged application, by the
 * package's own export map. Null: the specifier is none of theirs. Undefined: it is, but leads nowhere.
 */
export function resolveNativeHostPackageModule(
  specifier: string,
  { files, read }: PackagedFiles,
): string | null | undefined {
  const packageName = specifier.split('/', 2).join('/')
  if (!HOST_PACKAGES.has(packageName)) return null
  const folder = `${PACKAGES_FOLDER}/${packageName}`
  const exportMap = readExportMap(packageName, `${folder}/package.json`, { files, read })
  if (!exportMap) return undefined

  const segments = targetSegments(findTarget(exportMap, `.${specifier.slice(packageName.length)}`))
  const file = segments && [folder, ...segments].join('/')
  return file && files.has(file) ? file : undefined
}

type ExportMap = Record<string, unknown>

const PACKAGES_FOLDER = 'node_modules'
const HOST_PACKAGES = new Set([
  '@quillstead/native-device-host',
  '@quillstead/native-device-client',
  '@quillstead/macos-code-signing',
  '@quillstead/desktop-host-storage',
])
const CONDITIONS = new Set(['node', 'import', 'default'])

function readExportMap(
  packageName: string,
  manifestPath: string,
  { files, read }: PackagedFiles,
): ExportMap | undefined {
  if (!files.has(manifestPath)) return undefined
  try {
    const manifest: unknown = JSON.parse(read(manifestPath))
    if (!isJsonObject(manifest) || manifest.name !== packageName || !isJsonObject(manifest.exports)) return undefined
    return manifest.exports
  } catch {
    return undefined
  }
}

function findTarget(exportMap: ExportMap, subpath: string): string | undefined {
  // An exact entry counts even when it leads nowhere.
  if (Object.hasOwn(exportMap, subpath)) return conditionalTarget(exportMap[subpath])
  for (const key of patternsByPrecedence(exportMap)) {
    const [before = '', after = ''] = key.split('*')
    const isLongEnough = subpath.length >= before.length + after.length
    if (!isLongEnough || !subpath.startsWith(before) || !subpath.endsWith(after)) continue
    const matched = subpath.slice(before.length, subpath.length - after.length)
    return conditionalTarget(exportMap[key])?.split('*').join(matched)
  }
  return undefined
}

/** The longest fixed beginning first, then the longest key. */
function patternsByPrecedence(exportMap: ExportMap): string[] {
  return Object.keys(exportMap)
    .filter((key) => key.split('*').length === 2)
    .toSorted((a, b) => b.indexOf('*') - a.indexOf('*') || b.length - a.length)
}

function conditionalTarget(entry: unknown): string | undefined {
  if (typeof entry === 'string') return entry
  if (!isJsonObject(entry)) return undefined
  const condition = Object.keys(entry).find((key) => CONDITIONS.has(key))
  return condition === undefined ? undefined : conditionalTarget(entry[condition])
}

/** Undefined for a target that could lead out of its package. */
function targetSegments(target: string | undefined): string[] | undefined {
  if (!target?.startsWith('./') || /[\\%?#]/.test(target)) return undefined
  const segments = target.slice(2).split('/')
  return segments.some((segment) => ['', '.', '..', PACKAGES_FOLDER].includes(segment)) ? undefined : segments
}
