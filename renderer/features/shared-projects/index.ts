/** What others take of shared projects. */
export {
  projectAddressKey,
  type CloudProjectAddress,
  type LocalProjectAddress,
  type ProjectAddressRef,
} from './hosted/cloud/project-reference.ts'
export { default as WorkspaceCatalogActivity } from './sidebar/WorkspaceCatalogActivity.vue'
export { createFreshnessPoller } from './stores/freshness-poller.ts'
