import { computed, shallowRef, watch } from 'vue'
import { createLocalSiteUrl } from '../../../shell/bridge/local-files.ts'
import type { FileViewProps } from './file-view.ts'

/**
 * Where the page shows as part of its site. Empty: not known yet; null: it has only its text. With the site's folder,
 * from the workspace on, and whether that lies on this computer.
 */
export function useSiteAddress(props: FileViewProps) {
  const local = shallowRef<string | null>('')
  const hosted = computed(() => (props.read?.isolatedHtml && props.read.previewUrl) || null)
  const localPath = () => (props.allowActiveContent && !hosted.value && props.artifact.localPath) || null

  watch(
    localPath,
    async (path, _, onCleanup) => {
      let isOver = false
      onCleanup(() => (isOver = true))
      const found = path && (await createLocalSiteUrl(path, { workspaceRoot: props.workspace.path }).catch(() => ''))
      if (!isOver) local.value = found || null
    },
    { immediate: true },
  )

  /** Lets the site load from these hosts, from its next start on. */
  async function allow(hosts: readonly string[]): Promise<void> {
    const path = localPath()
    if (path) await createLocalSiteUrl(path, { workspaceRoot: props.workspace.path, hosts })
  }

  return {
    allow,
    address: computed(() => hosted.value ?? local.value),
    isLocal: computed(() => hosted.value === null && Boolean(local.value)),
    folder: computed(() => {
      const path = localPath()
      if (!path || !local.value) return props.read?.siteFolder ?? ''
      return folderOfSite(path.slice(props.workspace.path.length + 1), local.value)
    }),
  }
}

/** The address names the page from the site's folder on, and the path from the workspace on. */
function folderOfSite(page: string, address: string): string {
  const depth = new URL(address).pathname.slice(1).split('/').length
  return page.split(/[\\/]/).slice(0, -depth).join('/')
}
