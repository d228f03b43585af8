import type { Layout } from '@quillstead/office-engine/writing/page'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { DeckWorkFailure, type WorkOnDeck } from './deck-work.ts'
import type { TemplateFiles } from './template-files.ts'

/** The template that a message names, for the model. */
export type TellTemplate = (reference: PresentationTemplateRef, signal: AbortSignal) => Promise<string>

const MAX_LAYOUTS = 30

export function createTemplateTeller(templates: TemplateFiles, workOnDeck: WorkOnDeck): TellTemplate {
  return async (reference, signal) => {
    const template = templates.fileOf(reference)
    if (!template) return 'The user has chosen a template for presentations that isn’t there any more. Say so.'
    const { name, file } = template
    const chosen = `The user has chosen the template “${name}” for presentations, template_ref ${reference.template_id}.`
    try {
      const { layouts } = await workOnDeck({ work: 'layouts', file }, signal)
      const more = layouts.length > MAX_LAYOUTS ? '\nThe operation “template” lists the others.' : ''
      const lines = layouts.slice(0, MAX_LAYOUTS).map(tellLayout)
      return `${chosen} Its layouts, with the letters that fit:\n${lines.join('\n')}${more}`
    } catch (error) {
      if (!(error instanceof DeckWorkFailure)) throw error
      return chosen
    }
  }
}

function tellLayout({ layout, room: { title, text, items = [] } }: Layout): string {
  const room = [
    title !== undefined && `title ${title}`,
    text !== undefined && `text ${text}`,
    items.length > 0 && `${items.length} items of ${Math.min(...items)}`,
  ]
  return `- ${layout}: ${room.filter(Boolean).join(', ') || 'no texts'}`
}
