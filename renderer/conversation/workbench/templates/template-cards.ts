import type { PresentationTemplate, TemplateCompilation, TemplateJob } from './template-records.ts'

export type TemplateScope = 'all' | 'public' | 'private'

/** A template, a file that becomes one, or both. */
export interface PresentationTemplateCardEntry {
  readonly key: string
  readonly item?: PresentationTemplate
  readonly job?: TemplateJob
}

/** The shelf: files that become templates first, then the templates. */
export function mergePresentationTemplateCards(
  templates: readonly PresentationTemplate[],
  jobs: readonly TemplateJob[],
  scope: TemplateScope,
  query: string,
): PresentationTemplateCardEntry[] {
  const jobsByKey = new Map<string, TemplateJob>()
  for (const job of jobs) {
    const key = job.template_id || job.template_ref?.template_id || job.job_id
    if (!jobsByKey.has(key)) jobsByKey.set(key, job)
  }
  const cards = templates.map((item): PresentationTemplateCardEntry => {
    const key = item.template_ref.template_id
    const job = item.scope === 'private' ? jobsByKey.get(key) : undefined
    return { key, item, ...(job && { job }) }
  })
  for (const { key } of cards) jobsByKey.delete(key)
  if (scope === 'public') return cards
  const wanted = query.trim().toLocaleLowerCase()
  const others = [...jobsByKey].filter(([, { name }]) => name.toLocaleLowerCase().includes(wanted))
  return [...others.map(([key, job]) => ({ key, job })), ...cards]
}

/** Whether the service is still at work on the file, or on stopping. */
export function isPresentationTemplateJobPending(job: TemplateJob): boolean {
  return isUnderWay(job) || (job.cancel_requested && !job.cancellation_acknowledged)
}

/** Whether there will soon be news of the template. */
export function isCompiling(compilation: TemplateCompilation): boolean {
  const { status, activation_status } = compilation
  return isUnderWay(compilation) || (status === 'succeeded' && activation_status === 'pending')
}

function isUnderWay({ stage, status }: TemplateCompilation): boolean {
  return stage === 'recompiling' || status === 'pending' || status === 'running'
}
