/*
 * Keeps the tools that an agent may use in two refs: `record` is the last answer of the port, and
 * `selection` is what the user has ticked since. Both `read` and `save` go through `run`, which
 * replaces the two refs with the answer. A change of port or server aborts the work under way,
 * empties both and reads again.
 */
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { McpServerRecord } from '../../plugins/index.ts'
import type { McpAgentAccessPort, McpAgentAccessRecord } from '../owner/market-ports.ts'

/** Which tools of a server one agent may use. Nothing counts before it was saved. */
export function useMcpAgentAccess(source: () => { readonly port: McpAgentAccessPort; readonly item: McpServerRecord }) {
  const record = shallowRef<McpAgentAccessRecord>()
  const selection = shallowRef<ReadonlySet<string>>(new Set())
  const loading = ref(false)
  const saving = ref(false)
  /** Nobody knows whether the last request has done anything. */
  const unconfirmed = ref(false)
  let work = new AbortController()

  async function run(flag: typeof loading, ask: (signal: AbortSignal) => Promise<McpAgentAccessRecord>): Promise<void> {
    // Taken before the wait, because `work` may be another controller by the time the answer
    // comes.
    const { signal } = work
    flag.value = true
    unconfirmed.value = false
    try {
      const answer = await ask(signal)
      // The flags belong to the next server by now, so an aborted run leaves them alone.
      if (signal.aborted) return
      record.value = answer
      selection.value = new Set(answer.tools.flatMap(({ name, selected }) => (selected ? name : [])))
    } catch {
      if (signal.aborted) return
      unconfirmed.value = true
    }
    flag.value = false
  }

  const read = () => run(loading, (signal) => source().port.read(source().item, signal))

  async function save(toolNames: readonly string[] = [...selection.value]): Promise<void> {
    const known = record.value
    if (!known || saving.value || loading.value) return
    // Shown before the port answers; after a failure the choice stays, marked as unconfirmed.
    selection.value = new Set(toolNames)
    await run(saving, (signal) => source().port.save(known, toolNames, signal))
  }

  watch(
    [() => source().port, () => source().item.id],
    () => {
      work.abort()
      work = new AbortController()
      record.value = undefined
      selection.value = new Set()
      // An aborted save doesn't clear its own flag. `loading` needs no reset, since `read` sets it
      // at once.
      saving.value = false
      void read()
    },
    { immediate: true },
  )
  onScopeDispose(() => work.abort())

  return {
    record,
    selection,
    loading,
    saving,
    unconfirmed,
    read,
    save,
    select(toolName: string, isSelected: boolean) {
      // A shallow ref notices only a new set, not a change within the old one.
      const next = new Set(selection.value)
      next[isSelected ? 'add' : 'delete'](toolName)
      selection.value = next
    },
  }
}
