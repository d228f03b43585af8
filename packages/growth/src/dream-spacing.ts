/** From one dream to the next, at least. */
export const MIN_DREAM_SPACING_MINUTES = 30
