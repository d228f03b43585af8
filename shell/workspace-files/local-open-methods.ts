/** The ways to open a file that a page offers. */
import path from 'node:path'
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import type { OpenApplication, OpenApplications } from './launch-services.ts'

/** What is always possible: the system picks the application. */
export const SYSTEM_DEFAULT_METHOD: LocalOpenMethod = Object.freeze({
  id: 'default',
  label: '系统默认应用',
  mode: 'default',
  isDefault: true,
})

/** The default application first, then every other one once. */
export async function buildLocalOpenMethods(
  { defaultApp, apps }: OpenApplications,
  { loadIconDataUrl }: { loadIconDataUrl(application: OpenApplication): Promise<string> },
): Promise<LocalOpenMethod[]> {
  // Starting with the default application keeps it from being offered a second time among the
  // others.
  const seen = new Set([defaultApp?.path, defaultApp?.bundleId])
  const others = apps.filter((application) => {
    const { path: applicationPath, bundleId } = application
    if (!isUserFacingApplicationPath(applicationPath)) return false
    // Two copies of one application in different places share an identifier, so only the first is
    // kept. An empty identifier says nothing, so applications without one are told apart by path
    // alone.
    if (seen.has(applicationPath) || (bundleId && seen.has(bundleId))) return false
    seen.add(applicationPath).add(bundleId)
    return true
  })
  const withIcon = async (method: LocalOpenMethod, application: OpenApplication | null): Promise<LocalOpenMethod> => {
    // Without an icon the method has no `iconDataUrl` at all. A load that rejects makes the whole
    // list fail.
    const iconDataUrl = application ? await loadIconDataUrl(application) : ''
    return iconDataUrl ? { ...method, iconDataUrl } : method
  }
  const label = defaultApp?.name ? `系统默认应用（${defaultApp.name}）` : SYSTEM_DEFAULT_METHOD.label
  // The icons load side by side, yet `Promise.all` keeps the order, so the default stays first.
  return Promise.all([
    withIcon({ ...SYSTEM_DEFAULT_METHOD, label }, defaultApp),
    ...others.map((application) => withIcon(methodOf(application), application)),
  ])
}

/** False for applications that only other programs use. */
export function isUserFacingApplicationPath(applicationPath: string): boolean {
  // A browser made for tests, such as `/Applications/Google Chrome for Testing.app`, ends in
  // `.app` too and is left out by its place.
  return applicationPath.endsWith('.app') && !HIDDEN_PLACES.some((place) => applicationPath.includes(place))
}

/**
 * Looks for known words anywhere in the lower-cased texts; the first list that matches decides, so
 * the order of the checks matters.
 */
export function inferLocalOpenMode(application: OpenApplication): LocalOpenMethod['mode'] {
  const words = `${application.name} ${application.bundleId}`.toLowerCase()
  const everything = `${words} ${application.path.toLowerCase()}`
  const names = (text: string, known: string[]) => known.some((word) => text.includes(word))
  if (names(everything, BROWSERS)) return 'browser'
  if (names(everything, CODE_EDITORS)) return 'code'
  // The path is left out here: an application `Foo` in `/Applications/Notes/Foo.app` would else
  // count as a text editor, while now it gets `default`.
  if (names(words, TEXT_EDITORS)) return 'text'
  return names(everything, OFFICE_APPLICATIONS) ? 'office' : 'default'
}

const HIDDEN_PLACES = ['/Library/Caches/', '/.cache/', '/node_modules/', '/Google Chrome for Testing.app', '/chromium-']
const BROWSERS = ['chrome', 'safari', 'edge', 'firefox', 'browser', 'arc', 'brave']
const CODE_EDITORS = ['cursor', 'code', 'xcode', 'sublime', 'webstorm', 'pycharm', 'intellij', 'visual studio']
/**
 * macOS gives display names in the user's language, hence the Chinese ones.
 */
const TEXT_EDITORS = ['textedit', '文本编辑', 'notes', '备忘录']
const OFFICE_APPLICATIONS = [
  'word',
  'excel',
  'powerpoint',
  'wps',
  'pages',
  'numbers',
  'keynote',
  'libreoffice',
  'office',
]

function methodOf(application: OpenApplication): LocalOpenMethod {
  // The prefix keeps these ids apart from `default`. With neither identifier nor name,
  // `/Applications/Foo.app` gets the id `app:/Applications/Foo.app` and the label `Foo`.
  return {
    id: `app:${application.bundleId || application.path}`,
    label: application.name || path.basename(application.path, '.app'),
    mode: inferLocalOpenMode(application),
    preferredApp: application.path,
  }
}
