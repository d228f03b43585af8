import { readonly, ref } from 'vue'

const dismissedVersion = ref('')

/** The user doesn't want to hear of this version until the page is loaded anew. */
export function setDismissedUpdateVersion(version: string): void {
  dismissedVersion.value = version
}

export function clearDismissedUpdateVersion(): void {
  dismissedVersion.value = ''
}

export function useDismissedUpdateVersion() {
  return { dismissedVersion: readonly(dismissedVersion) }
}
