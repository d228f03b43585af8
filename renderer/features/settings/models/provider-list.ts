import type { ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import { CLOUD_PROVIDER_ID } from '../../../model-connections/model-selection.ts'
import { isStored } from './provider-state.ts'

/** The providers that the user can connect: first those that work, then what else they have connected, each by name. */
export function manageableProviders(
  providers: readonly ModelProviderDescriptor[],
  locale: string,
): ModelProviderDescriptor[] {
  const { compare } = new Intl.Collator(locale)
  const rank = (provider: ModelProviderDescriptor) => (provider.connected ? 0 : isStored(provider) ? 1 : 2)
  return providers
    .filter(({ template, providerId }) => !template && providerId !== CLOUD_PROVIDER_ID)
    .sort((one, other) => rank(one) - rank(other) || compare(one.displayName, other.displayName))
}

/** Those whose name or id has the text in it. */
export function searchProviders(
  providers: readonly ModelProviderDescriptor[],
  search: string,
  locale: string,
): readonly ModelProviderDescriptor[] {
  const wanted = search.trim().toLocaleLowerCase(locale)
  if (!wanted) return providers
  return providers.filter(({ displayName, providerId }) =>
    [displayName, providerId].some((text) => text.toLocaleLowerCase(locale).includes(wanted)),
  )
}

/** From it the user makes connections to addresses of their own. */
export function customEndpointTemplate(
  providers: readonly ModelProviderDescriptor[],
): ModelProviderDescriptor | undefined {
  return providers.find(({ template, configuration }) => template && configuration.connectionKind === 'custom_endpoint')
}
