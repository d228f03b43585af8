import type { InjectionKey } from 'vue'
import type { SelectedText } from './text-editor.ts'

/**
 * Asked by an editor that has just opened: where in the text the user was writing, and goes on at once. Undefined when the
 * focus is none of its business.
 */
export const TEXT_CARET: InjectionKey<() => SelectedText['range'] | undefined> = Symbol('text-caret')
