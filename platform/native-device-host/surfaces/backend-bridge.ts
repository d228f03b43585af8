/*
 * Listens on a local socket through which the device process calls commands of the shell, one JSON
 * message per line, once its first message has matched the token. `serve` reads a connection: a
 * call goes through `answer` to `run`, which checks it and passes it on, and a stop goes to
 * `stop`. Changed capability choices go out on the same connection, unasked. `run` and `stop`
 * share the set of computer actions in progress; `runtimeBinding` and `close` share the one
 * listener.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import type { ApplicationCall, FromApplication, ToApplication } from '@quillstead/agent-device/wire/application-channel'
import { readMessages } from '@quillstead/agent-device/wire/process-channel'
import { createSocketPlace } from '@quillstead/agent-device/wire/socket-place'
import { isSameToken } from '@quillstead/agent-device/wire/token'
import type { DeviceTool } from '@quillstead/types/device-tools'
import {
  HOSTED_DEVICE_RESOURCE_COMMANDS,
  PRODUCT_CAPABILITY_SELECTION_COMMANDS,
  PRODUCT_SURFACE_COMMANDS,
} from '../command-names.ts'
import type { InteractionStopStore } from '../device-tools/interaction-stop-store.ts'
import { DeviceHostError } from '../errors.ts'
import type { ProductCapabilitySelectionRegistry } from './capability-selection-registry.ts'

export interface BackendBridgeOptions {
  /**
   * Gets only commands that have passed the checks in `run`. The `code` of an error that it throws
   * reaches the device.
   */
  handleCommand: (command: string, payload: unknown) => Promise<unknown>
  /** Whether this device has the tool, switched on. */
  isEnabled(tool: DeviceTool): Promise<boolean>
  /**
   * Asked for each permitted call and written to at each stop, so a stop also counts for the run's
   * later calls.
   */
  stopReceipts: InteractionStopStore
  /** Ends what is being done with mouse and keyboard. */
  stopComputerActions(): void
  selections: Pick<ProductCapabilitySelectionRegistry, 'chosen' | 'onChange'>
  logger: Pick<Console, 'info' | 'warn' | 'error'>
}

/** Where the device process reaches the shell's commands; without an endpoint it can't. */
export interface DesktopBridgeBinding {
  /**
   * Both are null when listening has failed, otherwise both are set.
   */
  endpoint: string | null
  token: string | null
}

export interface BackendBridge {
  /** Begins to listen when somebody asks for the first time. */
  runtimeBinding(): Promise<DesktopBridgeBinding>
  close(): Promise<void>
}

/**
 * The one command whose running calls are tracked, so that a stop can end them midway.
 */
const PERFORM_ACTION = 'computer_use_perform_action'

/** What the device may ask for, and the tool that has to be switched on for it. */
const COMMANDS: ReadonlyMap<string, DeviceTool | null> = new Map([
  [PRODUCT_CAPABILITY_SELECTION_COMMANDS.GET, null],
  ...HOSTED_DEVICE_RESOURCE_COMMANDS.map((name) => [name, null] as const),
  // For the names that the user has given to the agent's files.
  ['workspace_get_file_node', null],
  ...[
    PRODUCT_SURFACE_COMMANDS.ENSURE,
    'browser_use_observe_embedded',
    'browser_use_action_embedded',
    // For pages that the agent has made.
    'workspace_create_local_preview_url',
  ].map((name) => [name, 'browser_use'] as const),
  ...`list_displays list_windows list_apps list_targets get_app_icon capture_frame capture_ax_snapshot
    capture_ocr_snapshot perform_action overlay_show overlay_hide`
    .split(/\s+/)
    .map((name) => [`computer_use_${name}`, 'computer_use'] as const),
])

/** The device's road into the shell: its agents use the browser and the computer, and its user chooses what they lend. */
export function createQuillsteadBackendBridge(options: BackendBridgeOptions): BackendBridge {
  const { handleCommand, isEnabled, stopReceipts, selections, logger } = options
  /** Of the runs that do something on the computer right now. */
  const acting = new Set<ApplicationCall>()
  let listening: Promise<Listener> | null = null

  async function run(call: ApplicationCall): Promise<unknown> {
    const { runId, command, payload } = call
    // `undefined` means not listed and is refused; `null` means listed without a switch. So
    // `browser_use_clear_data` fails here, while `workspace_get_file_node` goes on without asking
    // `isEnabled`.
    const tool = COMMANDS.get(command)
    if (tool === undefined) throw new DeviceHostError('COMMAND_NOT_ALLOWED', `The device may not use ${command}`)
    if (tool && !(await isEnabled(tool))) {
      throw new DeviceHostError('DEVICE_TOOL_DISABLED', 'The user has switched this off on this device')
    }
    // Comes after the switch, so a stopped run whose tool is off hears `DEVICE_TOOL_DISABLED`.
    if (await stopReceipts.has(runId)) throw new DeviceHostError('INTERACTION_STOPPED', 'The user has stopped this')
    if (command !== PERFORM_ACTION) return handleCommand(command, payload)
    acting.add(call)
    return handleCommand(command, payload).finally(() => acting.delete(call))
  }

  async function stop(runId: string): Promise<void> {
    // Begun first but awaited last: a slow or failing store must not hold up the end of the
    // action.
    const written = stopReceipts.add(runId)
    // `stopComputerActions` isn't told which run is meant, so it is called only if this run is
    // acting. Stopping an idle run leaves another's action alone.
    if ([...acting].some((call) => call.runId === runId)) options.stopComputerActions()
    await written
  }

  // Turns a failure into a reply under the same id, since `serve` neither waits for the result nor
  // catches its errors.
  async function answer(call: ApplicationCall): Promise<FromApplication> {
    const { id } = call
    try {
      // JSON leaves out members that are `undefined`, and the reply would then have neither
      // `value` nor `error`.
      return { id, value: (await run(call)) ?? null }
    } catch (error) {
      const { code = 'DESKTOP_COMMAND_FAILED', message } = error as Error & { code?: unknown }
      return { id, error: { code: String(code), message } }
    }
  }

  async function serve(socket: Socket, token: string): Promise<void> {
    const send = (message: FromApplication) => {
      // The connection may have ended while a command ran; its reply is then dropped.
      if (socket.writable) socket.write(`${JSON.stringify(message)}\n`)
    }
    const nextMessage = readMessages(socket)
    // Returning is enough to refuse: `listen` destroys the socket once `serve` has ended.
    if (!isSameToken(await nextMessage(), token)) return
    const tellChoices = () => {
      const chosen = selections.chosen()
      const computerConversationIds = Object.keys(chosen).filter((id) => chosen[id]!.includes('computer'))
      send({ computerConversationIds, chosenTools: chosen })
    }
    // What `onChange` returns is called when the socket closes.
    socket.once('close', selections.onChange(tellChoices))
    // Without this the device would know nothing of the present choices until the next change.
    tellChoices()
    // Calls aren't awaited, so a stop can be read while the action that it ends is still running.
    // Replies may therefore overtake each other, and the id tells them apart.
    for (let message; (message = (await nextMessage()) as ToApplication | undefined) !== undefined;) {
      if ('stoppedRunId' in message) {
        stop(message.stoppedRunId).catch((error) => {
          logger.error('[device] a stopped interaction could not be written down', error)
        })
      } else void answer(message).then(send)
    }
  }

  async function listen(): Promise<Listener> {
    const place = await createSocketPlace('qsa')
    // The token is new for each listener. Its 32 bytes become 43 characters.
    const [endpoint, token] = [place.socketPath('s'), randomBytes(32).toString('base64url')]
    const sockets = new Set<Socket>()
    const server = createServer((socket) => {
      sockets.add(socket)
      socket.once('close', () => sockets.delete(socket))
      // A device that was killed.
      socket.on('error', () => {})
      serve(socket, token)
        .catch((error) => logger.warn('[device] a connection of the device has failed', error))
        .finally(() => socket.destroy())
    })
    // `once` rejects if the server reports an error first, which brings a failed start to
    // `runtimeBinding`.
    await once(server.listen(endpoint), 'listening')
    return {
      binding: { endpoint, token },
      async close() {
        // Called before the sockets are destroyed, so that no new connection comes in. It finishes
        // only when the open ones have ended, hence the loop.
        const closed = new Promise((resolve) => server.close(resolve))
        for (const socket of sockets) socket.destroy()
        await closed
        await place.remove()
      },
    }
  }

  return {
    async runtimeBinding() {
      // Keeps the promise rather than its result, so callers that ask while the server starts
      // share it.
      listening ??= listen()
      try {
        return (await listening).binding
      } catch (error) {
        // The device can do everything else without it.
        listening = null
        // The caller gets an empty binding instead of an error, and the next request tries to
        // listen again.
        logger.error('[device] the agent can’t use the browser', error)
        return { endpoint: null, token: null }
      }
    },
    async close() {
      // Waits for a start that is still under way, so that its server is closed too. One that
      // failed leaves nothing to close.
      const listener = await listening?.catch(() => null)
      listening = null
      await listener?.close()
    },
  }
}

interface Listener {
  binding: DesktopBridgeBinding
  close(): Promise<void>
}
