/**
 * Pictures of twelve squares a row. S is skin and N its shade, E the eyes, H hair, C cloth, A an accent, P paper; a dot
 * shows what lies below.
 */
export interface Sprite {
  /** The row in which it begins. */
  top: number
  /**
   * From top to bottom, one character for each square. Rows that a sprite leaves out at either end
   * stay as the layers below painted them.
   */
  rows: string[]
}

/**
 * Ten rows from row 2 reach down to row 11, the last one. The other sheets are placed against this
 * body: its eyes are in row 5 and its shoulders in rows 10 and 11.
 */
export const [PERSON] = sprites(
  2,
  `
  ...SSSSSS...
  ..SSSSSSSS..
  ..SSSSSSSS..
  ..SSESSESS..
  ..SSSSSSSS..
  ..SSSSSSSS..
  ..SSSSSSSS..
  ...SSSSSS...
  ..CCCNNCCC..
  .CCCCCCCCCC.`,
)

/**
 * Covers the two shoulder rows. The first picture is all dots and leaves the plain cloth; the
 * third repeats NN so that the neck stays visible.
 */
export const CLOTHES = sprites(
  10,
  `
  ............ ............ ..CAANNAAC.. ............
  ............ .CAACCCCAAC. .CCCAAAACCC. .AAAAAAAAAA.`,
)

/**
 * Begins in the eye row of the body. The first three keep those eyes and differ in the nose, while
 * the fourth paints glasses over them. The mouth is in row 8 each time.
 */
export const FACES = sprites(
  5,
  `
  ............ ............ ............ ..EEEEEEEE..
  ............ ............ ............ ...EE..EE...
  ............ .......N.... ....N....... ............
  .....NN..... .....NN..... .....NN..... .....NN.....`,
)

/**
 * Two sheets of six, joined into one list of twelve. Both begin in row 0, above the head, to leave
 * room for buns and hats. The bearded picture repeats NN in row 8, because hair is painted after
 * the face and would otherwise hide the mouth. The constant assertion keeps the type of a list
 * that isn't empty.
 */
export const HAIRSTYLES = [
  ...sprites(
    0,
    `
  ............ ............ ............ ............ ............ ............
  ...HHHHHH... ...HHHHHHH.. ..HHHHHHHH.. ...HHHHHH... ...HHHHHH... ...HHHHHH...
  ..HHHHHHHH.. ..HHHHHHHH.. ..HHHHHHHH.. ..HHHHHHHH.. ..HHHHHHHH.. ..HHHHHHHH..
  ..HH....HH.. ..HHHHH..H.. ..HHHH..HH.. ..HH....HH.. .HHHHHHHHHH. .HHHH..HHHH.
  ..H......H.. ..HH.....H.. ..HH........ ..H......H.. .HH......HH. .HH......HH.
  ............ ............ ............ ............ .HH......HH. .HH......HH.
  ............ ............ ............ ..H......H.. .HH......HH. .HH......HH.
  ............ ............ ............ ..HHHHHHHH.. .HH......HH. .HH......HH.
  ............ ............ ............ ..HHHNNHHH.. .HHH....HHH. .HH......HH.
  ............ ............ ............ ...HHHHHH... .HHH....HHH. .HHH....HHH.
  ............ ............ ............ ............ ............ .HH......HH.`,
  ),
  ...sprites(
    0,
    `
  ....HHHH.... ..HHHHHHHH.. ...H.HH.H... ............ ....AAAA.... ............
  ....HHHH.... .HHHHHHHHHH. ..HHHHHHHH.. ...AAAAAA... ...AAAAAA... ...HHHHHH...
  ..HHHHHHHH.. .HHHHHHHHHH. ..HHHHHHHH.. ..AAAAAAAA.. ..AAAAAAAA.. ..HHHHHHHH..
  ..HHH..HHH.. .HHH.HH.HHH. ..H.H..H.H.. ..AAAAAAAAAA ..PPPPPPPP.. .HAAAAAAAAH.
  ..H......H.. .HH......HH. ............ ..H......H.. ..H......H.. .HH......HH.
  ............ .H........H. ............ ............ ............ .HH......HH.
  ............ ............ ............ ............ ............ .HH......HH.
  ............ ............ ............ ............ ............ .HH......HH.
  ............ ............ ............ ............ ............ .HHH....HHH.
  ............ ............ ............ ............ ............ .HHH....HHH.
  ............ ............ ............ ............ ............ ............`,
  ),
] as const

/** Cuts apart pictures that are drawn side by side. */
function sprites(top: number, sheet: string): [Sprite, ...Sprite[]] {
  // Lines are trimmed and then split at single spaces, so the indentation doesn't count but two
  // spaces between pictures would shift the columns after them. Empty squares have to be dots for
  // the same reason.
  const [first = [], ...others] = sheet
    .trim()
    .split('\n')
    .map((line) => line.trim().split(' '))
  // Takes the same column from every line. A line with too few pictures gives an empty row, which
  // paints nothing.
  const cut = (column: number) => ({ top, rows: [first, ...others].map((row) => row[column] ?? '') })
  // The first line alone decides how many pictures there are: four words give columns 0 to 3.
  // Column 0 is cut separately so that the result is known to hold at least one sprite, and the 1
  // makes up for the one that slice took off.
  return [cut(0), ...first.slice(1).map((_, column) => cut(column + 1))]
}
