// What the office engine takes and gives at its borders.

const MIB = 1024 * 1024

/** UTF-8, as are all texts that the engine exchanges. */
export const MAX_REQUEST_BYTES = 32 * MIB
export const MAX_REPLY_BYTES = 64 * MIB
/** Of a presentation, its fonts, or the packed contents of a delivery. */
export const MAX_INPUT_BYTES = 128 * MIB

export const MAX_FRAME_SIDE = 8192
export const MAX_FRAME_AREA = 16_777_216
export const MAX_FRAME_BYTES = 64 * MIB
/** The pictures that belong to one frame. */
export const MAX_FRAME_IMAGE_BYTES = 64 * MIB
export const MAX_ENCODED_IMAGE_BYTES = 32 * MIB

export const MAX_RESIDENT_FONTS = 32
export const MAX_RESIDENT_FONT_BYTES = 128 * MIB

/** Of one step. */
export const MAX_WORK_UNITS = 4096
