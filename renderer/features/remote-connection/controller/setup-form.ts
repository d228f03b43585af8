import type { RemoteConfigurationField, RemoteFormValue, RemoteFormValues } from '../runtime/page-runtime-types.ts'
import { RemoteProviderSetupController } from './account-rules.ts'
import { failureText, type PageServices, propertiesOf } from './page-services.ts'

/** The form that connects an account of the selected platform. */
export class SetupForm {
  readonly #services: PageServices
  readonly #loadAll: () => Promise<void>
  readonly #setups: RemoteProviderSetupController
  /** Grows with each change. What is sent again unchanged is the same request. */
  #intentVersion = 0
  #isDirty = false

  constructor(services: PageServices, loadAll: () => Promise<void>) {
    this.#services = services
    this.#loadAll = loadAll
    this.#setups = new RemoteProviderSetupController(services.runtime)
  }

  /** Another platform is selected, so the next account is another one. */
  reset(): void {
    this.#intentVersion++
    this.#isDirty = false
  }

  /** What the user has entered meanwhile stays. */
  async load(): Promise<void> {
    const { page, runtime } = this.#services
    const { generation } = page
    const intentVersion = this.#intentVersion
    page.patch({ schemaLoading: true, schemaError: '' })
    try {
      const schema = await runtime.loadSchema(page.current.selectedPlatformId)
      if (!page.isActive(generation)) return
      const isUntouched = !this.#isDirty && intentVersion === this.#intentVersion
      page.patch({ schema, ...(isUntouched && { formDraft: { ...schema.value } }) })
    } catch (error) {
      if (!page.isActive(generation)) return
      page.patch({ schemaError: failureText(this.#services, error, 'desktop.remote.schemaFailed') })
    } finally {
      if (page.isActive(generation)) page.patch({ schemaLoading: false })
    }
  }

  setValue(key: string, value: RemoteFormValue): void {
    const { page } = this.#services
    if (!page.isActive()) return
    this.#intentVersion++
    this.#isDirty = true
    page.patch({ formDraft: { ...page.current.formDraft, [key]: value } })
  }

  async save(): Promise<void> {
    const { page, client } = this.#services
    const { selectedPlatform: platform, generation } = page
    const { saving, placementAvailable, schema, formDraft } = page.current
    if (!page.isActive() || !platform || saving || !placementAvailable) return
    const intentVersion = this.#intentVersion
    page.patch({ saving: true })
    try {
      const values = collectRemoteConfigValues(schema.fields, formDraft)
      const { accountId } = await this.#setups.setup(platform.id, values, intentVersion)
      if (!page.isActive(generation)) return
      if (intentVersion === this.#intentVersion) {
        this.#isDirty = false
        page.patch({ formDraft: { ...schema.value } })
      }
      const properties = { ...propertiesOf(platform), method: 'config', account_id: accountId }
      client.event('client.remote_connection.connected', properties)
      client.notify('success', client.translate('desktop.remote.configSaved', { platform: platform.label }))
      await this.#loadAll()
    } catch (error) {
      if (!page.isActive(generation)) return
      client.failure('client.remote_connection.failed', error, propertiesOf(platform))
      client.notify('error', failureText(this.#services, error, 'desktop.remote.saveConfigFailed'))
    } finally {
      if (page.isActive(generation)) page.patch({ saving: false })
    }
  }
}

/** A list is entered as lines. */
export function collectRemoteConfigValues(
  fields: readonly RemoteConfigurationField[],
  draft: RemoteFormValues,
): RemoteFormValues {
  const linesOf = (value: RemoteFormValue) =>
    formText(value)
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)
  return Object.fromEntries(fields.map(({ key, kind }) => [key, kind === 'array' ? linesOf(draft[key]) : draft[key]]))
}

export function formText(value: RemoteFormValue): string {
  return Array.isArray(value) ? value.join('\n') : String(value ?? '')
}
