/*
 * Keeps the state of a walk from sources to a catalog, to a folder and to a preview of a file.
 * Each request goes through load, which runs one at a time and applies an answer only if nothing
 * has overtaken it. An answer sets its own level and clears those below it. A new port starts the
 * walk again from the sources.
 */
import { DeviceResourceKind as Kind } from '@quillstead/agent-protocol/hosted_device_resource'
import type {
  HostedDeviceResourceSource,
  LentDirectoryEntry,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { decodeFile } from '@quillstead/types/decode-file'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { MessageKey } from '../../../shell/text/translate.ts'
import type { SharedDeviceResource, SharedDeviceResources } from '../hosted/lending/shared-device-resources.ts'
import { DeviceResourceError } from '../hosted/shared-errors.ts'

export interface ResourceBrowserPort {
  readonly resources: Pick<SharedDeviceResources, 'sources' | 'catalog' | 'list' | 'read'>
}

export interface ResourcePreview {
  name: string
  /**
   * Counts the bytes that were received, not characters.
   */
  byteCount: number
  /** Missing when it isn't text. */
  text?: string
}

interface Listed<Item> {
  items: readonly Item[]
  /** Where the next page begins. */
  next?: string
}

interface OpenDirectory extends Listed<LentDirectoryEntry> {
  path: string
}

const ACCESS_ENDED = 1
/** As many entries as a device tells at once. */
const DIRECTORY_PAGE = 128

/** Walks from the devices that lend something to a file that they lend. */
export function useResourceBrowser(inputs: { readonly port: ResourceBrowserPort }) {
  const sources = shallowRef<Listed<HostedDeviceResourceSource>>({ items: [] })
  const source = shallowRef<HostedDeviceResourceSource>()
  const catalog = shallowRef<Listed<SharedDeviceResource>>({ items: [] })
  const resource = shallowRef<SharedDeviceResource>()
  const directory = shallowRef<OpenDirectory>()
  const preview = shallowRef<ResourcePreview>()
  const isBusy = ref(false)
  const error = ref<MessageKey>()
  // Number of the newest load. A change of port and the end of the scope raise it too, so that a
  // load still on its way no longer matches.
  let current = 0

  /** One after the other. What comes for another project, or too late, is dropped. */
  async function load<Answer>(
    ask: (port: ResourceBrowserPort['resources']) => Promise<Answer>,
    apply: (answer: Answer) => void,
  ) {
    // A call in the meantime is dropped, not queued, and its promise resolves at once.
    if (isBusy.value) return
    const own = ++current
    isBusy.value = true
    error.value = undefined
    try {
      const answer = await ask(inputs.port.resources)
      // Stands within the try, so a failure while applying is shown like a failed request.
      if (own === current) apply(answer)
    } catch (failure) {
      const hasEnded = failure instanceof DeviceResourceError && failure.code === ACCESS_ENDED
      if (own === current) {
        error.value = hasEnded ? 'sharedProject.resourceAccessDenied' : 'sharedProject.resourceReadUnavailable'
      }
    } finally {
      // An overtaken load leaves the flag alone, since it may belong to a newer load by now.
      if (own === current) isBusy.value = false
    }
  }

  function leaveResource(): void {
    resource.value = undefined
    directory.value = undefined
    preview.value = undefined
  }

  function loadSources(after?: string): Promise<void> {
    return load(
      (resources) => resources.sources(after),
      (page) => {
        // An empty cursor becomes undefined, meaning no next page. A page replaces the one before;
        // items aren't added up.
        sources.value = { items: page.sources, next: page.nextAfterPeerSessionId || undefined }
        source.value = undefined
        catalog.value = { items: [] }
        leaveResource()
      },
    )
  }

  function openSource(chosen: HostedDeviceResourceSource, after?: string): Promise<void> {
    return load(
      (resources) => resources.catalog(chosen, after),
      (page) => {
        // Set only when the catalog has arrived, so after a failure the former source and its
        // catalog still fit together.
        source.value = chosen
        catalog.value = { items: page.resources, next: page.next }
        leaveResource()
      },
    )
  }

  function list(chosen: SharedDeviceResource, path = '', after = ''): Promise<void> {
    return load(
      (resources) => resources.list(chosen, path, after),
      ({ entries: items }) => {
        resource.value = chosen
        // Only a full page can have a successor, which begins after its last name. With 127
        // entries there is no next; with exactly 128 there is, even if nothing follows.
        const next = items.length === DIRECTORY_PAGE ? items.at(-1)!.name : undefined
        directory.value = { path, items, next }
        preview.value = undefined
      },
    )
  }

  function read(chosen: SharedDeviceResource, path = ''): Promise<void> {
    return load(
      (resources) => resources.read(chosen, path),
      (bytes) => {
        resource.value = chosen
        // Name, length and text must be taken before the bytes are wiped below. The wipe changes
        // the array that the port returned, so it must not be used elsewhere.
        preview.value = { name: path || chosen.displayName, byteCount: bytes.length, text: textOf(bytes) }
        bytes.fill(0)
      },
    )
  }

  watch(
    () => inputs.port,
    () => {
      // Makes the running load outdated. As that load won't reset isBusy then, it is done here;
      // otherwise loadSources would return at once.
      current += 1
      isBusy.value = false
      sources.value = { items: [] }
      source.value = undefined
      leaveResource()
      void loadSources()
    },
    { immediate: true },
  )
  onScopeDispose(() => (current += 1))

  return {
    sources,
    source,
    catalog,
    resource,
    directory,
    preview,
    isBusy,
    error,
    loadSources,
    openSource,
    list,

    openResource(chosen: SharedDeviceResource): Promise<void> | void {
      const kind = chosen.facts.resource!.kind
      if (kind === Kind.FILE) return read(chosen)
      if (kind === Kind.DIRECTORY) return list(chosen)
      // Other kinds have nothing to list or read, so they are selected without a request.
      leaveResource()
      resource.value = chosen
    },

    openEntry({ name, kind }: LentDirectoryEntry): Promise<void> {
      // Needs an open directory, as does openParent.
      const { path } = directory.value!
      // "b" in "a" becomes "a/b"; at the root it stays "b", without a leading slash.
      const inner = path === '' ? name : `${path}/${name}`
      return kind === 2 ? list(resource.value!, inner) : read(resource.value!, inner)
    },

    openParent(): Promise<void> {
      const { path } = directory.value!
      // "a/b" gives "a". For "a" the index is -1, and Math.max makes it 0, which gives the root;
      // without it slice would cut off the last letter of the name. The root leads to itself.
      return list(resource.value!, path.slice(0, Math.max(0, path.lastIndexOf('/'))))
    },
  }
}

/** Nothing for what isn't text. A character that the end of the preview has cut in two doesn't count. */
function textOf(bytes: Uint8Array): string | undefined {
  let text: string
  try {
    // With stream set, an unfinished character at the end is held back instead of throwing. A
    // shorter file is complete, so there it counts as invalid, like wrong bytes anywhere.
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: bytes.length === PREVIEW_BYTES })
  } catch {
    text = decodeFile(bytes)
  }
  return text.includes('\0') ? undefined : text
}

const PREVIEW_BYTES = 32_768
