import { inject, type InjectionKey } from 'vue'

/** Puts a passage of a file into the message that the user is writing to the agent. */
export type AskAboutSelection = (quote: { fileName: string; text: string }) => void

/** Whoever shows files beside a conversation provides it. Without it nobody offers to ask. */
export const ASK_ABOUT_SELECTION: InjectionKey<AskAboutSelection> = Symbol('ask-about-selection')

export function useAskAboutSelection(): AskAboutSelection | undefined {
  return inject(ASK_ABOUT_SELECTION, undefined)
}
