import { inject, provide, type InjectionKey, type Ref } from 'vue'
import type { HoldRequest } from './hold-list.ts'

/**
 * What the conversation screens take from the application around them. Whoever offers something more adds its member
 * to this interface where it is built. Any member may be absent.
 */
export interface ConversationUiContext {
  clipboard?: { writeText(text: string): Promise<void> }
  overlay?: {
    /** Keeps native views from covering what floats above the page. Answers how to let go. */
    acquire(request: HoldRequest): () => void
  }
  reasoningDisplay?: {
    showReasoning: Readonly<Ref<boolean>>
    loading: Readonly<Ref<boolean>>
    load(force?: boolean): Promise<void>
    setShowReasoning(value: boolean): Promise<void>
  }
  openModelProviderSettings?(): void
}

const CONTEXT: InjectionKey<ConversationUiContext> = Symbol('conversation ui context')

/** Call it while the root component is set up. */
export function provideConversationUiContext(context: ConversationUiContext): void {
  provide(CONTEXT, context)
}

export function useConversationUiContext(): ConversationUiContext {
  return inject(CONTEXT, {})
}
