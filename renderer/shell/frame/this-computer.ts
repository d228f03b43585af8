/*
 * Reads the computer's facts and the keep-awake setting from the shell once the component has
 * mounted, and hands them out as refs along with two actions. Commands go through `run`, which
 * turns an error answer into an exception; `attempt` catches it and puts its message into
 * `notice`, so the actions give callers nothing to await. It has to be called during a component's
 * setup, as it hooks into mounting and unmounting.
 */
import { onMounted, onUnmounted, ref } from 'vue'
import { requireDesktopBridge } from '../bridge/desktop-bridge.ts'

export interface ComputerFact {
  label: string
  value: string
}

interface SystemInformation {
  application: { version: string }
  system: { name: string; version: string }
  hardware: { chip: string; logicalCpuCount: number; memoryBytes: number }
}

/** What the shell tells about this computer, and whether it keeps it awake. */
export function useThisComputer() {
  const bridge = requireDesktopBridge()
  const facts = ref<ComputerFact[]>([])
  const keepAwake = ref<boolean | null>(null)
  const notice = ref('')
  let shown = true

  async function load(): Promise<void> {
    // If either command fails, neither result is shown and the notice tells why.
    const [information, awake] = await Promise.all([
      run<SystemInformation>('desktop_get_system_information'),
      run<{ enabled: boolean }>('desktop_keep_awake_get'),
    ])
    // The component may have been unmounted while the shell was answering.
    if (!shown) return
    facts.value = describe(information)
    keepAwake.value = awake.enabled
  }

  async function setKeepAwake(enabled: boolean): Promise<void> {
    // Takes over what the shell answers, not what was asked for; a difference between the two is
    // how a refusal is noticed. Success clears an earlier notice.
    keepAwake.value = (await run<{ enabled: boolean }>('desktop_keep_awake_set', { enabled })).enabled
    notice.value = keepAwake.value === enabled ? '' : 'This system doesn’t let applications keep it awake.'
  }

  async function openWindow(): Promise<void> {
    await run('desktop_open_new_window')
  }

  async function run<T>(command: string, payload?: unknown): Promise<T> {
    const answer = await bridge.invokeResult(command, payload)
    if (isFailure(answer)) throw new Error(answer.error.message)
    return answer as T
  }

  function attempt(action: Promise<void>): void {
    action.catch((error: unknown) => {
      notice.value = error instanceof Error ? error.message : String(error)
    })
  }

  onMounted(() => attempt(load()))
  onUnmounted(() => (shown = false))
  return {
    facts,
    keepAwake,
    notice,
    toggleKeepAwake: () => attempt(setKeepAwake(!keepAwake.value)),
    openWindow: () => attempt(openWindow()),
  }
}

function describe({ application, system, hardware }: SystemInformation): ComputerFact[] {
  // Counts in units of 2^30 bytes: 17179869184 bytes give 16.
  const memory = Math.round(hardware.memoryBytes / 2 ** 30)
  return [
    { label: 'Quillstead', value: application.version },
    { label: 'System', value: `${system.name} ${system.version}` },
    { label: 'Processor', value: hardware.chip === 'unknown' ? `${hardware.logicalCpuCount} cores` : hardware.chip },
    { label: 'Memory', value: `${memory} GB` },
  ]
}

function isFailure(answer: unknown): answer is { error: { message: string } } {
  // `in` throws on primitives, so these are sorted out first.
  return typeof answer === 'object' && answer !== null && 'error' in answer
}
