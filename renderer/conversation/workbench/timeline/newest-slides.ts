import { computed, type ComputedRef, inject, type InjectionKey, provide } from 'vue'
import { isToolEntry, type ToolEntry, toToolCallView } from '../../../workbench-surfaces/tool-results/call-view.ts'
import {
  buildPresentationOperationModel,
  isPresentationAuthoringTool,
} from '../../../workbench-surfaces/tool-results/families/presentation-authoring.ts'
import type { PresentationPreview } from '../../../workbench-surfaces/tool-results/types/blocks.ts'
import { type ConversationEntry, lastingIdOf } from '../../domain/entry.ts'
import { oncePer } from '../../domain/stable-results.ts'

const NEWEST_SLIDES: InjectionKey<ComputedRef<string | undefined>> = Symbol('newest slides')

/** Tells the rows which step of the conversation shows slides last: its pictures stand open, earlier ones are folded. */
export function provideNewestSlides(entries: () => readonly ConversationEntry[]): void {
  provide(
    NEWEST_SLIDES,
    computed(() => {
      const newest = entries().findLast((entry) => slidesOf(entry).length > 0)
      return newest && lastingIdOf(newest)
    }),
  )
}

export function useNewestSlides(): ComputedRef<string | undefined> {
  return inject(NEWEST_SLIDES, () => computed(() => undefined), true)
}

/** Pictures of the slides that a step has made or changed. */
export function slidesOf(entry: ConversationEntry): readonly PresentationPreview[] {
  return isToolEntry(entry) && isPresentationAuthoringTool(entry.tool) ? previewsOf(entry) : []
}

const previewsOf = oncePer((entry: ToolEntry) => {
  return buildPresentationOperationModel(toToolCallView(entry))?.previews ?? []
})
