import {
  inBothForms,
  parameter,
  parametersOf,
  textParameter,
  type Fields,
} from '@quillstead/computer-use-helper/two-forms'
import type { CaptureSource, ChildProcesses, Display, HostScreen } from '../host/desktop-host.ts'
import { captureFrame, storeFrame, withFramePicture, type FrameStore } from './captured-frames.ts'
import { displayToInfo, type ComputerUseDisplayInfo } from './display-information.ts'
import { performFallbackAction } from './fallback-actions.ts'
import { runComputerUseHelper } from './helper-process.ts'

export interface ComputerUseControllerOptions extends FrameStore {
  screen: HostScreen
  execFileAsync: ChildProcesses['run']
  computerUseHelperPath(): string
  logger?: Pick<Console, 'warn'>
}

/** Everything that is done on this computer for the agent: first by the helper program, else by other means. */
export interface ComputerUseController {
  /** Only once the host's screen is connected. */
  displayToInfo(display: Display, index: number): ComputerUseDisplayInfo
  listCaptureSources(): Promise<CaptureSource[]>
  captureComputerUseFrame(request: Fields): Promise<Fields>
  persistComputerUseFrame(result: unknown): Promise<Fields>
  withComputerUseOcrFramePayload(payload: unknown): Promise<Fields>
  /** Once the signal is aborted, neither of them begins. */
  runComputerUseHelperOrFallback(
    method: string,
    payload: unknown,
    fallback: (error: unknown) => unknown,
    signal?: AbortSignal,
  ): Promise<unknown>
  emptyComputerUseAppIconResult(payload: unknown): Fields
  /** A data URL; empty when there is none. */
  resolveApplicationIconDataUrl(application: ApplicationDescription): Promise<string>
  performComputerUseAction(request: Fields): Promise<Fields>
  /** For an action that begins now. */
  actionSignal(): AbortSignal
  /** Those under way end at once. */
  stopActions(): void
}

export interface ApplicationDescription {
  name?: unknown
  appName?: unknown
  bundleId?: unknown
  path?: unknown
  appPath?: unknown
  size?: unknown
}

const USUAL_ICON_SIZE = 32

export function createComputerUseController(options: ComputerUseControllerOptions): ComputerUseController {
  const { screen, execFileAsync, computerUseHelperPath, now, logger = console } = options

  let actions = new AbortController()

  async function runComputerUseHelperOrFallback(
    method: string,
    payload: unknown,
    fallback: (error: unknown) => unknown,
    signal?: AbortSignal,
  ) {
    try {
      return await runComputerUseHelper(computerUseHelperPath(), method, payload, { signal })
    } catch (error) {
      signal?.throwIfAborted()
      logger.warn(`[computer-use-helper] ${method} fallback: ${error instanceof Error ? error.message : String(error)}`)
      return fallback(error)
    }
  }

  function emptyComputerUseAppIconResult(payload: unknown): Fields {
    const request = parametersOf(payload)
    const asked = ['appName', 'bundleId', 'processId'].map((name) => [name, parameter(request, name) ?? null] as const)
    const nothing = { iconSource: 'unavailable', mimeType: 'image/png', base64Png: '', dataUrl: '' }
    return inBothForms({ ...Object.fromEntries<unknown>(asked), ...nothing })
  }

  return {
    displayToInfo: (display, index) => displayToInfo(display, index, screen.primary()),
    listCaptureSources: () => screen.sources({ kinds: ['window', 'screen'], width: 1, height: 1, icons: true }),
    captureComputerUseFrame: (request) => captureFrame(screen, request, now),
    persistComputerUseFrame: (result) => storeFrame(options, result),
    withComputerUseOcrFramePayload: (payload) => withFramePicture(options, payload),
    runComputerUseHelperOrFallback,
    emptyComputerUseAppIconResult,
    async resolveApplicationIconDataUrl({ name, appName, bundleId, path, appPath, size }) {
      const request = {
        appName: String(name || appName || ''),
        bundleId: String(bundleId || ''),
        appPath: String(path || appPath || ''),
        size: Number(size) || USUAL_ICON_SIZE,
      }
      const payload = { request }
      const icon = await runComputerUseHelperOrFallback('app_icon', payload, () =>
        emptyComputerUseAppIconResult(payload),
      )
      return textParameter((icon ?? {}) as Fields, 'dataUrl')
    },
    performComputerUseAction: (request) => performFallbackAction(execFileAsync, request, now),
    actionSignal: () => actions.signal,
    stopActions() {
      actions.abort(new Error('COMPUTER_USE_ACTION_STOPPED'))
      actions = new AbortController()
    },
  }
}
