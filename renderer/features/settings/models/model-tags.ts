import { DEVICE_DIRECT, type ModelDescriptor } from '../../../model-connections/model-records.ts'
import { translate } from '../../../shell/text/translate.ts'

/** Whether only the user knows if the model understands images: providers list names and nothing else. */
export function isSightUncertain({
  catalogSource,
  origin,
}: Pick<ModelDescriptor, 'catalogSource' | 'origin'>): boolean {
  return catalogSource === DEVICE_DIRECT && origin !== 'curated'
}

/** What there is to know of a model, each in a word or a number. */
export function modelTags({ origin, capabilities }: Pick<ModelDescriptor, 'origin' | 'capabilities'>): string[] {
  const { contextWindow, vision, reasoning, protocols = [] } = capabilities
  return [
    origin === 'manual' && translate('desktop.settings.models.modelList.manual'),
    contextWindow && formatContextWindow(contextWindow),
    vision && translate('desktop.settings.models.modelList.vision'),
    reasoning && translate('desktop.settings.models.modelList.reasoning'),
    ...protocols.map(nameProtocol),
  ].filter((tag): tag is string => Boolean(tag))
}

function formatContextWindow(tokens: number): string {
  if (tokens >= 1_000_000) return `${shorten(tokens / 1_000_000)}M`
  if (tokens >= 1000) return `${shorten(tokens / 1000)}K`
  return String(tokens)
}

function shorten(count: number): string {
  return Number.isInteger(count) ? String(count) : count.toFixed(1)
}

/** "openai_responses" reads "Openai Responses". */
function nameProtocol(protocol: string): string {
  return protocol.replaceAll('_', ' ').replaceAll(/\b[a-z]/g, (letter) => letter.toUpperCase())
}
