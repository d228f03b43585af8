/*
 * Gathers the state and actions of the diagnostics settings from three parts: system information,
 * the agent's device and the workspaces. The first two start loading as soon as they are set up
 * and keep their last good answer when a later refresh fails. The export combines whatever the
 * three parts hold at that moment, without asking again. Actions that stop services or reset
 * preferences ask the user first and change nothing until the answer is yes.
 */
import type { DesktopSystemInformation } from '@quillstead/types/system-information'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { computed, ref, shallowRef } from 'vue'
import { downloadPreviewContent } from '../../../artifacts/files/content-download.ts'
import { useWorkspaceList } from '../../../agent-runtime/workspaces/use-workspace-list.ts'
import { invokeDesktopCommand } from '../../../shell/bridge/desktop-bridge.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import type { AppPreferencesStore } from '../../../shell/state/app-preferences.ts'
import { useApplicationServices } from '../../../shell/state/application-services.ts'
import { useDesktopSettings } from '../../../shell/state/desktop-settings.ts'
import { copyTextToClipboard } from '../../../shell/support/clipboard.ts'
import { translate } from '../../../shell/text/translate.ts'
import { addWorkspace } from '../../../agent-runtime/workspaces/adding-workspace.ts'
import { openWorkspaceDirectory } from '../../../workspace-files/desktop-workspace-client.ts'
import { rememberedWorkspace } from '../../../workspace-files/remembered-workspace.ts'
import { restorePreferences } from '../general/clear-local-data.ts'
import { readSystemInformation } from '../system-information.ts'
import { tellFailure } from '../tell-failure.ts'
import { buildDiagnosticsSummary, localServicesOf, type RuntimeStatus } from './diagnostics-summary.ts'

/**
 * Passed along with the notices and failures reported from here.
 */
const source = 'SettingsDiagnosticsSection'

/** How this computer, the agent's device and the workspaces are doing, and what the user can do about it. */
export function useSettingsDiagnostics() {
  const { shellPreferences } = useApplicationServices()
  // The raw information and status are kept back for the export; callers get the values derived
  // from them instead.
  const { information, ...environment } = useEnvironment()
  const { status, ...runtime } = useRuntimeServices()
  const { workspaces, ...folders } = useWorkspaceFolders()

  // Writes what is loaded now. If the system information hasn't arrived, its sections are null in
  // the file. Success is told after the download has resolved, and a failure passes to the caller.
  async function exportSummary() {
    const summary = buildDiagnosticsSummary({
      runtimeStatus: status.value,
      systemInformation: information.value,
      workspaces: workspaces.value,
    })
    const bytes = new TextEncoder().encode(`${JSON.stringify(summary, null, 2)}\n`)
    await downloadPreviewContent({ bytes, mimeType: 'application/json', fileName: 'quillstead-diagnostics.json' })
    clientFeedback.success(translate('desktop.settings.diagnostics.redesign.export.success'), { source })
  }

  // The three run side by side. The environment and the runtime turn their own failures into
  // hasFailed, so neither can make this reject.
  async function refreshAll() {
    await Promise.all([environment.refresh(), runtime.refresh(), folders.refresh()])
  }

  return {
    environment,
    runtime,
    folders: { ...folders, workspaces },
    exportSummary,
    refreshAll,
    resetPreferences: () => resetPreferences(shellPreferences),
  }
}

function useEnvironment() {
  // The answer is replaced as a whole and never changed in place, so a shallow ref is enough.
  const information = shallowRef<DesktopSystemInformation>()
  const isLoading = ref(false)
  const hasFailed = ref(false)

  // Gives one line of explanation while there is no information, otherwise two lines of facts.
  // Memory is rounded to whole units of 1024³ bytes, so 17,179,869,184 bytes are shown as 16 GB.
  const lines = computed(() => {
    if (!information.value) {
      return [
        isLoading.value
          ? translate('desktop.settings.diagnostics.redesign.environment.loading')
          : translate('desktop.settings.diagnostics.redesign.environment.unavailable'),
      ]
    }
    const { application, system, hardware } = information.value
    return [
      `${application.name} ${application.version} · ${system.name} ${system.version}`,
      translate('desktop.settings.diagnostics.redesign.environment.hardware', {
        architecture: system.architecture,
        memory: `${Math.round(hardware.memoryBytes / 1024 ** 3)} GB`,
        count: hardware.logicalCpuCount,
      }),
    ]
  })

  // A failure sets the flag but leaves the earlier information in place, so the lines go on
  // showing it.
  async function refresh() {
    isLoading.value = true
    hasFailed.value = false
    try {
      information.value = await readSystemInformation()
    } catch {
      hasFailed.value = true
    } finally {
      isLoading.value = false
    }
  }
  // Needs no handler for a rejection, since refresh catches the failure of the reading itself.
  void refresh()

  async function copy() {
    try {
      // Copies the lines as they are shown at this moment, joined into one text.
      await copyTextToClipboard(lines.value.join('\n'))
      clientFeedback.success(translate('desktop.settings.diagnostics.redesign.environment.copied'), { source })
    } catch {
      const content = translate('desktop.settings.diagnostics.redesign.environment.copyFailed')
      clientFeedback.toast({ level: 'error', content, source })
    }
  }

  return { information, lines, isLoading, hasFailed, refresh, copy }
}

function useRuntimeServices() {
  const status = shallowRef<RuntimeStatus>()
  const isLoading = ref(false)
  const hasFailed = ref(false)
  const services = computed(() => localServicesOf(status.value))
  const running = computed(() => services.value.filter((service) => service.running).length)
  const healthy = computed(() => services.value.filter((service) => service.healthy).length)

  // Shared by refreshing and stopping, since both commands answer with the new status. A failure
  // goes on to the caller, and the old status stays; hasFailed is cleared only once an answer has
  // come.
  async function follow(answer: Promise<RuntimeStatus>) {
    isLoading.value = true
    try {
      status.value = await answer
      hasFailed.value = false
    } finally {
      isLoading.value = false
    }
  }

  async function refresh() {
    // Unlike stopAll, a failed refresh ends here, as a flag and without a message.
    await follow(invokeDesktopCommand('agent_runtime_device_status')).catch(() => (hasFailed.value = true))
  }
  void refresh()

  // Merely asks; the stop command is sent from onOk, once the user has agreed.
  function stopAll() {
    clientFeedback.confirm({
      title: translate('desktop.settings.diagnostics.runtime.stopQuestion.title'),
      content: translate('desktop.settings.diagnostics.runtime.stopQuestion.body'),
      okText: translate('desktop.settings.diagnostics.actions.stopAll'),
      variant: 'warning',
      async onOk() {
        try {
          await follow(invokeDesktopCommand('agent_runtime_device_stop'))
        } catch (error) {
          // Thrown on instead of being shown here, so that whoever runs onOk learns of the
          // failure. The text is for the user, and the cause keeps the original error.
          throw new Error(translate('desktop.settings.diagnostics.runtime.feedback.stopAllFailed'), { cause: error })
        }
        clientFeedback.success(translate('desktop.settings.diagnostics.runtime.feedback.stopAllSuccess'), { source })
      },
    })
  }

  return { status, running, healthy, isLoading, hasFailed, refresh, stopAll }
}

function useWorkspaceFolders() {
  const { workspaces, isLoading, hasFailed, reload } = useWorkspaceList()

  async function add() {
    try {
      // When nothing was added, this ends quietly: no reload and no notice.
      if (!(await addWorkspace())) return
      await reload()
      clientFeedback.success(translate('desktop.settings.diagnostics.workspaces.feedback.addSuccess'), { source })
    } catch (error) {
      tellFailure(error, translate('desktop.settings.diagnostics.workspaces.feedback.addFailed'), source)
    }
  }

  // Failures are told to the user here, so the caller needn't catch them.
  async function open({ path }: WorkspaceRecord) {
    try {
      await openWorkspaceDirectory({ workspacePath: path })
    } catch (error) {
      tellFailure(error, translate('desktop.settings.diagnostics.workspaces.feedback.openFailed'), source)
    }
  }

  return { workspaces, isLoading, hasFailed, refresh: reload, add, open }
}

/** The folder of the last conversation is forgotten too: the next one begins as the first did. */
async function resetPreferences(shellPreferences: AppPreferencesStore) {
  // Everything below waits for this answer, and a refusal leaves the preferences and the
  // remembered workspace as they were.
  const isMeant = await clientFeedback.confirmAsync({
    title: translate('desktop.settings.diagnostics.clientData.resetQuestion'),
    description: translate('desktop.settings.diagnostics.clientData.resetBody'),
    okText: translate('desktop.settings.diagnostics.clientData.action'),
    variant: 'danger',
  })
  if (!isMeant) return
  restorePreferences({ settings: useDesktopSettings(), shellPreferences })
  rememberedWorkspace.forget()
  clientFeedback.success(translate('desktop.settings.diagnostics.clientData.resetSuccess'), { source })
}
