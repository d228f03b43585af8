import type { SurfaceDefinition, SurfaceKind, SurfaceMode, SurfaceTitleKey, SurfaceWidthKind } from './surface-types.ts'

/** What sets the kinds of panels apart, in the order in which they are registered. */
export interface SurfaceKindTraits extends Pick<
  SurfaceDefinition,
  'titleKey' | 'defaultWidth' | 'supportedModes' | 'requiredCapabilities' | 'restorable'
> {
  /** Comes back when the page is loaded anew. */
  readonly isReadBack: boolean
  readonly needsResource: boolean
  readonly needsWorkspace: boolean
}

export const SURFACE_KINDS: Readonly<Record<SurfaceKind, SurfaceKindTraits>> = {
  'tool-result': traits('toolResult', 480, { needsResource: true }),
  activity: traits('activity', 420, { needsResource: true }),
  artifact: traits('artifact', 760, { needsResource: true, isReadBack: false }),
  'async-result': traits('asyncResult', 440, { needsResource: true }),
  browser: traits('browser', 642),
  computer: traits('computer', 760, {
    supportedModes: ['fullscreen'],
    requiredCapabilities: ['computer.control'],
    restorable: false,
  }),
  diff: traits('diff', 640),
  files: traits('files', 420, { needsWorkspace: true }),
  image: traits('image', 640, { needsResource: true }),
  'mission-graph': traits('missionGraph', 477),
  'skill-package': traits('skillPackage', 680, { needsResource: true }),
  subagent: traits('subagent', 520, { needsResource: true }),
  terminal: traits('terminal', 560, { needsWorkspace: true }),
}

export const FILES_PREVIEW_WIDTH = 720

export function surfaceTitleKey(kind: SurfaceKind): SurfaceTitleKey {
  return SURFACE_KINDS[kind].titleKey
}

export function isSurfaceKind(value: unknown): value is SurfaceKind {
  return typeof value === 'string' && Object.hasOwn(SURFACE_KINDS, value)
}

/** Whether a stored width belongs to a panel that comes back. */
export function isStoredWidthKind(value: string): value is SurfaceWidthKind {
  return value === 'files-preview' || (isSurfaceKind(value) && SURFACE_KINDS[value].isReadBack)
}

type TitleName = SurfaceTitleKey extends `desktop.vnext.surface.kind.${infer Name}` ? Name : never

function traits(name: TitleName, defaultWidth: number, others: Partial<SurfaceKindTraits> = {}): SurfaceKindTraits {
  return {
    titleKey: `desktop.vnext.surface.kind.${name}`,
    defaultWidth,
    supportedModes: ['docked', 'overlay'] satisfies SurfaceMode[],
    requiredCapabilities: [],
    restorable: true,
    isReadBack: true,
    needsResource: false,
    needsWorkspace: false,
    ...others,
  }
}
