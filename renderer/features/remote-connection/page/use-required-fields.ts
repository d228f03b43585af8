/*
 * Holds back saving while a required field is blank, and hides the marks until saving is first
 * tried.
 */
import { computed, ref } from 'vue'
import type { RemoteConnectionPageModel } from '../controller/remote-connection-page-model.ts'

/** Saves what the user has entered, or marks what is still missing. */
export function useRequiredFields(page: RemoteConnectionPageModel) {
  // Changed by `save` alone. In between, marks follow the input: they go when a field is filled
  // and return when it is emptied.
  const showsMissing = ref(false)
  const missing = computed(() =>
    page.schema.fields.flatMap(({ key, required }) => (required && !page.formTextValue(key).trim() ? [key] : [])),
  )

  async function save(): Promise<void> {
    showsMissing.value = missing.value.length > 0
    if (!showsMissing.value) await page.saveConfig()
  }

  return { missing: computed(() => (showsMissing.value ? missing.value : [])), save }
}
