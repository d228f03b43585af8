/*
 * Puts a played desktop bridge on the window, through which the page gets its terminals, workspace
 * and files. Each command is looked up in a table of answers, where the caller's own are merged
 * with those given here. Terminal commands go to a real device instead if the window offers one
 * when the bridge is set up. It therefore has to run before the page first calls the bridge.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import { WORKSPACE } from '../../../renderer/workspace-files/file-port.fixture.ts'
import { SAMPLE_FILES } from './sample-images.ts'

export const SAMPLE_WORKSPACE = {
  workspaceId: WORKSPACE.id,
  workspacePath: WORKSPACE.path,
  runtimeWorkspaceId: WORKSPACE.runtimeScopeId,
}

const PROCESS = { ready: true, pid: 1, runtimeInstanceId: 'sample' }
const PROMPT = '\u001b[34mmara@studio\u001b[0m site % '
const OUTPUT = `${PROMPT}\u001b[1mpython3 tools/links.py https://lindqvist.example\u001b[0m
Following every link on 38 pages, one after another

  \u001b[32mok\u001b[0m  /                                          31
  \u001b[32mok\u001b[0m  /open-studio.html                          14
  \u001b[32mok\u001b[0m  /作品/里斯本/                              26
  \u001b[31m404\u001b[0m /prints/order.html

162 of 212 links  `

type Answers = Partial<Record<string, (payload: Record<string, unknown>) => unknown>>

/** Gives the page a shell with two terminals, or none, a few files, and whatever else it is to answer. */
export function playTerminals(state: string, others: Answers) {
  const terminal = (sessionId: string, program: string, selected: boolean) => ({
    sessionId,
    workspaceId: WORKSPACE.runtimeScopeId,
    cwd: WORKSPACE.path,
    program,
    rows: 40,
    cols: 74,
    state: 'running',
    hasUnsubmittedInput: false,
    selected,
  })
  const sessions = state === 'empty' ? [] : [terminal('one', '/bin/zsh', true), terminal('two', '/bin/bash', false)]
  // A terminal needs the carriage return to go back to the first column, as a line feed alone only
  // moves down. The text is turned into UTF-8 bytes first because btoa throws on the Chinese path
  // in it.
  const encoded = btoa(String.fromCharCode(...new TextEncoder().encode(OUTPUT.replaceAll('\n', '\r\n'))))
  const ready = { ready: true, startupProgress: null, lastFailure: null, vaultAuthorization: null, process: PROCESS }

  // The caller's answers come first, so those below win where both name a command.
  const answers: Answers = {
    ...others,
    agent_runtime_device_start: () => ready,
    agent_runtime_device_status: () => ready,
    agent_runtime_product_readiness: () => ({ ready: true, identity: null }),
    quillstead_workspace_resolve: () => WORKSPACE,
    agent_runtime_terminal_session_list: () => ({ sessions }),
    agent_runtime_terminal_session_read({ request }) {
      const { sessionId, afterCursor } = request as { sessionId: string; afterCursor: bigint }
      // Only the first read of terminal "one" gets the output. It starts at cursor 0 and is told
      // 1, so the next read gets no chunks and keeps its cursor. Terminal "two" stays blank.
      const isNew = afterCursor === 0n && sessionId === 'one'
      return {
        sessionId,
        state: 'running',
        chunks: isNew ? [{ cursor: 1n, dataBase64: encoded }] : [],
        nextCursor: isNew ? 1n : afterCursor,
      }
    },
    workspace_read_local_file({ filePath }) {
      const text = SAMPLE_FILES[String(filePath)]
      if (!text) throw new Error('There is no such file')
      return { mimeType: 'image/svg+xml', base64Content: btoa(text) }
    },
  }
  /** Tests may put real terminals behind the page. */
  const { askDevice } = window as { askDevice?: DesktopBridge['invokeResult'] }
  // A command without an answer resolves to null. As the function is async, an answer that throws
  // becomes a rejected promise, which is how a missing file or draft reaches the page.
  const bridge: Partial<DesktopBridge> = {
    invokeResult: async (command, payload) =>
      askDevice && command.startsWith('agent_runtime_terminal_')
        ? askDevice(command, payload)
        : (answers[command]?.((payload ?? {}) as Record<string, unknown>) ?? null),
    on: () => () => {},
  }
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: bridge })
}
