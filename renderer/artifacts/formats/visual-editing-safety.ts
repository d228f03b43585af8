/** Whether the visual editor can hold a text, and what is in the way. */
export interface VisualEditingSafety {
  safe: boolean
  unsupportedNodeTypes: string[]
  issues: { type: string; line: number; column: number; offset: number }[]
}

/** Above this the visual editor answers too slowly. */
const MAX_VISUAL_LENGTH = 300_000

/** What can be said without parsing the text, which takes long. */
export function knownSafety(text: string): VisualEditingSafety | undefined {
  if (text.length > MAX_VISUAL_LENGTH) {
    const whole = { type: 'root', line: 1, column: 1, offset: 0 }
    return { safe: false, unsupportedNodeTypes: [whole.type], issues: [whole] }
  }
  return /[:<]|\[\^/.test(text) ? undefined : { safe: true, unsupportedNodeTypes: [], issues: [] }
}
