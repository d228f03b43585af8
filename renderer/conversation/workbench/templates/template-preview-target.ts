/*
 * Turns a template or a job into one shape for a preview, folding whatever marks its progress into
 * a single string to compare.
 */
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type { PresentationTemplate, TemplateJob } from './template-records.ts'

/** What the preview shows. */
export interface TemplatePreviewTarget {
  readonly templateId: string
  readonly name: string
  readonly reference?: PresentationTemplateRef
  readonly jobId?: string
  /** Changes when there may be something new to see. */
  readonly revision: string
}

export function templatePreviewTarget(subject: PresentationTemplate | TemplateJob): TemplatePreviewTarget {
  const { name } = subject
  if ('job_id' in subject) {
    const { template_id: templateId, job_id: jobId, generation, revision, status } = subject
    // A running job of generation 2 without a revision gives [2,null,"running"], so a change in
    // one of the three changes the text.
    return { templateId, name, jobId, revision: JSON.stringify([generation, revision, status]) }
  }
  // Null is the default because JSON.stringify(undefined) gives undefined, not a string.
  const { template_ref: reference, compilation = null } = subject
  return { templateId: reference.template_id, name, reference, revision: JSON.stringify(compilation) }
}
