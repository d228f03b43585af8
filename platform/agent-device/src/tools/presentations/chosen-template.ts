import type { Draft } from '../../presentations/drafts.ts'
import { type KnownTemplate, templateNamed, type TemplateFiles } from '../../presentations/template-files.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { ToolCall } from '../../tool-contract/tool.ts'
import type { AuthorDependencies } from './author-scene.ts'

/** By its reference, or by the name that people know. Without any it is what a message has chosen last. */
export function templateFor(
  wanted: string | undefined,
  { runId }: ToolCall,
  { journal, templates }: Pick<AuthorDependencies, 'journal' | 'templates'>,
): KnownTemplate {
  const all = templates.list()
  if (wanted === undefined) {
    const chosen = journal.upTo(runId).find(({ message }) => message.template)?.message.template
    return (chosen && templates.fileOf(chosen)) ?? all[0]!
  }
  const reference = templateNamed(wanted)
  const name = wanted.trim().toLowerCase()
  const found =
    (reference && templates.fileOf(reference)) ??
    all.find((one) => one.reference.template_id === name.split('@')[0]) ??
    all.find((one) => one.name.toLowerCase() === name)
  if (found) return found
  throw new ToolFailure(`There is no template “${wanted}”. There are: ${all.map((one) => one.name).join(', ')}`)
}

/** New slides look like its own when the template is gone. */
export function templateOf({ notes: { templateRef } }: Draft, templates: TemplateFiles): { template?: string } {
  const reference = templateRef === null ? undefined : templateNamed(templateRef)
  const known = reference && templates.fileOf(reference)
  return known ? { template: known.file } : {}
}
