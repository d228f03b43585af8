/** What a raster module may be able to do. Frames say by their format what they need. */
export interface FrameExtension {
  /** The function that tells whether the module has it. */
  probe: string
  name: string
  formats: readonly number[]
}

export const OUTER_SHADOWS = extension('outer shadow', '_qo_skia_outer_shadows_abi', 15)
export const SNAPSHOT_SCOPES = extension('snapshot scope', '_qo_skia_snapshot_scopes_abi', 14, 15)
export const OPACITY_GROUPS = extension('opacity group', '_qo_skia_opacity_groups_abi', 13, 14, 15)
export const ELLIPTIC_GRADIENTS = extension('elliptic gradient', '_qo_skia_elliptic_gradients_abi', 12, 13, 14, 15)
export const RECT_GRADIENTS = extension('rectangular gradient', '_qo_skia_rect_gradients_abi', 11)
export const OFFICE_GRADIENTS = extension('Office gradient', '_qo_skia_office_gradients_abi', 10)
export const GRADIENT_PLANES = extension('gradient plane', '_qo_skia_gradient_planes_abi', 9, 10, 11, 12, 13, 14, 15)
export const COMPOSITING = extension('compositing', '_qo_skia_compositing_abi', 8)
export const CLIPS = extension('clip', '_qo_skia_clips_abi', 7)

/** In the order in which they are tested. */
export const WHOLE_FRAME_EXTENSIONS: readonly FrameExtension[] = [
  OUTER_SHADOWS,
  SNAPSHOT_SCOPES,
  OPACITY_GROUPS,
  ELLIPTIC_GRADIENTS,
  RECT_GRADIENTS,
  OFFICE_GRADIENTS,
  GRADIENT_PLANES,
  COMPOSITING,
  CLIPS,
]

/** Of a frame that is drawn in steps the module itself tests the rest. */
export const STEPPED_FRAME_EXTENSIONS: readonly FrameExtension[] = [OPACITY_GROUPS, SNAPSHOT_SCOPES, OUTER_SHADOWS]

/** How many words a frame of each format has. */
const LENGTHS: Partial<Record<number, readonly [min: number, max: number]>> = {
  15: [15, 2_928_783],
  14: [15, 2_908_303],
  13: [15, 2_908_239],
  12: [14, 2_895_950],
  11: [14, 2_887_758],
  10: [14, 2_883_662],
  9: [14, 2_883_662],
  8: [14, 2_854_990],
  7: [13, 2_789_389],
}
const OTHER_LENGTHS = { withImages: [12, 2_691_084], without: [10, 2_617_354] } as const
const STEPPED_LENGTHS = [10, 2_928_783] as const

export function isFrameLength({ length, 1: format = 0 }: Uint32Array, hasImages: boolean): boolean {
  const [min, max] = LENGTHS[format] ?? OTHER_LENGTHS[hasImages ? 'withImages' : 'without']
  return length >= min && length <= max
}

export function isSteppedFrameLength({ length }: Uint32Array): boolean {
  return length >= STEPPED_LENGTHS[0] && length <= STEPPED_LENGTHS[1]
}

function extension(name: string, probe: string, ...formats: number[]): FrameExtension {
  return { name, probe, formats }
}
