/*
 * Shows the lists of SkillScene by state, and reaches its dialogs by naming selectors to press one
 * after another. The two tables also feed the list of states.
 */
import { h } from 'vue'
import type { Scene } from '../scene.ts'
import SkillScene from '../SkillScene.vue'

const PUBLIC: readonly string[] = ['published', 'offline']
/**
 * With `:not(:disabled)` a selector finds nothing until the control can be used.
 */
const DIALOG: Readonly<Record<string, readonly string[]>> = {
  import: ['#import', '.archive-picker'],
  refused: ['#import', '.archive-picker', '[role="dialog"] [type="submit"]:not(:disabled)'],
  upload: ['#import', '.archive-picker:not(:disabled)', '[role="dialog"] .quillstead-button--primary'],
}

/** The skills of this device, those that are published, and the dialogs for others. */
export default {
  states: ['usual', 'empty', 'loading', 'unreadable', ...PUBLIC, ...Object.keys(DIALOG)],
  open: (state) => () => h(SkillScene, { state, tab: PUBLIC.includes(state) ? 'public' : 'mine' }),
  presses: (state) => DIALOG[state] ?? [],
} satisfies Scene
