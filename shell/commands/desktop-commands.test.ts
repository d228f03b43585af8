/*
 * Tests the desktop commands and the diagnostic report command through real registries.
 * `createDesktop` wires the first to a memory host with absent or minimal owners, which a test
 * overrides where it needs one, and then sets the host's answers or reads what it recorded.
 * `createDiagnostics` uses a stub service and control plane that write to one `steps` array, which
 * shows both the order of calls and that a refused session gets no further.
 */
import { describe, expect, it } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createQuillsteadEventClaimRegistry } from '../quit/quillstead-event-dedupe.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { registerDesktopCommands, type DesktopCommandDependencies } from './desktop.ts'
import { registerDiagnosticsCommands } from './diagnostics.ts'

/**
 * The changes are spread last, so they win over the defaults below.
 */
function createDesktop(changes: Partial<DesktopCommandDependencies> = {}) {
  const host = createMemoryHost({ version: '3.2.1' })
  const registry = createCommandRegistry()
  registerDesktopCommands(registry, {
    app: host.app,
    runtimeEnv: { userDataRoot: '/data' },
    screen: host.screen,
    shell: host.system,
    clipboard: host.system,
    execFileAsync: host.processes.run,
    // Without a window, cursor coordinates stay relative to the screen.
    getMainWindow: () => null,
    openNewWindow: () => null,
    ambientCueClaims: createQuillsteadEventClaimRegistry(),
    keepAwake: null,
    desktopHttpTransport: { fetch: async () => null as never },
    figmaCanvasWriter: null,
    figmaCanvasWriterCompanionInstaller: null,
    quillsteadPluginSkillArchiveManager: { prepareArchives: async () => null as never },
    ...changes,
  })
  return { host, call: registry.dispatch }
}

describe('desktop commands', () => {
  it('tell the cursor relative to the window in front, and plain without one', async () => {
    const position = { x: 300, y: 200 }
    const bounds = { x: 100, y: 50, width: 800, height: 600 }
    // Read anew on each call, so the same window can be destroyed in the middle of the test.
    let isDestroyed = false
    const { host, call } = createDesktop({
      getMainWindow: () => ({ isDestroyed: () => isDestroyed, contentBounds: () => bounds }),
    })
    host.answers.cursor = () => position
    // The window's origin is subtracted: 300 − 100 = 200 and 200 − 50 = 150. The screen values
    // stay as they were.
    expect(await call('desktop_get_cursor_point')).toEqual({ x: 200, y: 150, screenX: 300, screenY: 200 })
    isDestroyed = true
    // The stub still offers bounds after its destruction, so this answer shows that they are
    // ignored.
    expect(await call('desktop_get_cursor_point')).toEqual({ x: 300, y: 200, screenX: 300, screenY: 200 })
  })

  it('grant a cue to one window', async () => {
    const { call } = createDesktop()
    // All three calls start before the first is awaited, as when several windows ask at once. The
    // repeated key is refused, and so is the blank one.
    const answers = ['chime', 'chime', ' '].map((key) => call('desktop_claim_ambient_cue', { key }))
    expect(await Promise.all(answers)).toEqual([{ claimed: true }, { claimed: false }, { claimed: false }])
  })

  it('answer defaults for owners that do not exist yet', async () => {
    const { call } = createDesktop()
    expect(await call('desktop_keep_awake_get')).toEqual({ enabled: false })
    // The answer is the actual state, not the wish: with nothing to keep the computer awake, it
    // stays false.
    expect(await call('desktop_keep_awake_set', { enabled: true })).toEqual({ enabled: false })
    expect(await call('desktop_get_figma_canvas_writer_status')).toMatchObject({ running: false, companions: [] })
    expect(await call('desktop_open_new_window')).toEqual({ opened: false })
    // The install has no harmless default, so it rejects where the others answer.
    await expect(call('desktop_install_figma_canvas_writer_companion')).rejects.toThrow('installer is unavailable')
  })

  it('install the Figma companion even where Figma is missing', async () => {
    const manifestPath = '/data/figma/manifest.json'
    const { host, call } = createDesktop({
      figmaCanvasWriterCompanionInstaller: { install: async () => ({ changed: true, manifestPath, version: '1.0.0' }) },
    })
    const install = () => call('desktop_install_figma_canvas_writer_companion')
    // Only the last step fails here, and the command still resolves with the other results intact.
    host.system.openExternal = () => Promise.reject(new Error('no application for figma:'))
    expect(await install()).toEqual({
      changed: true,
      manifestPath,
      pathCopied: true,
      revealed: true,
      figmaOpened: false,
      version: '1.0.0',
    })
    // Checked before the second install, which would add the path to `shownPaths` again.
    expect([host.record.clipboard, host.record.shownPaths]).toEqual([manifestPath, [manifestPath]])

    // A failing clipboard must not fail the install either; it only turns its own flag to false.
    host.system.writeClipboardText = () => Promise.reject(new Error('no clipboard'))
    expect(await install()).toMatchObject({ pathCopied: false })
  })
})

describe('diagnostic reports', () => {
  function createDiagnostics(isDev: boolean) {
    const steps: unknown[] = []
    const registry = createCommandRegistry()
    registerDiagnosticsCommands(registry, {
      diagnosticService: {
        call: async (request) => ({ answered: request }) as never,
        // Closing finishes a turn of the event loop later. If the command didn't wait for it,
        // `cleared` would be recorded before `closed`.
        close: () => new Promise((resolve) => setImmediate(resolve)).then(() => void steps.push('closed')),
      },
      controlPlane: {
        // Keeps the session itself, so the test can compare what was handed over with what the
        // page sent.
        configureSession: (session) => void steps.push(session),
        clearSession: () => void steps.push('cleared'),
        establishDiagnosticAccount: async () => ({ accountId: 'a1' }),
      },
      productApiOrigin: 'https://api.quillstead.example',
      isDev,
    })
    const call = (payload: object) => registry.dispatch('desktop_diagnostic_report', payload)
    return { steps, call }
  }

  // The trailing slash passes because parsed origins are compared, not strings. In the second row
  // the product's host is merely the user part of a URL whose host is `evil.example`, and
  // `127.0.0.1.evil.example` only begins like a loopback address. The object can't be converted to
  // a string, so it must be turned away before parsing.
  it.each([
    ['https://api.quillstead.example/', 'packaged', true],
    ['https://api.quillstead.example@evil.example', 'packaged', false],
    ['http://127.0.0.1:8011', 'packaged', false],
    ['http://127.0.0.1:8011', 'development', true],
    ['http://[::1]:8011', 'development', true],
    ['http://127.0.0.1.evil.example', 'development', false],
    ['not a url', 'development', false],
    [{ toString: 1 }, 'development', false],
    [undefined, 'development', false],
  ])('bind a session of %j when %s: %s', async (apiOrigin, mode, isAccepted) => {
    const { steps, call } = createDiagnostics(mode === 'development')
    const session = { apiOrigin, accessToken: 'a', refreshToken: 'r' }
    // A rejection becomes an ordinary value here, so one matcher serves the accepted and the
    // refused rows.
    const answer: unknown = await call({ op: 'bind', session }).catch((error: unknown) => error)
    const expected = isAccepted ? { accountId: 'a1' } : { code: 'INVALID_DIAGNOSTIC_ORIGIN' }
    expect(answer).toMatchObject(expected)
    // After a refusal nothing may have been configured, so the tokens have gone nowhere.
    expect(steps).toEqual(isAccepted ? [session] : [])
  })

  it('let go of the account after the service has closed', async () => {
    const { steps, call } = createDiagnostics(false)
    expect(await call({ op: 'bind', session: null })).toEqual({ accountId: null })
    expect(steps).toEqual(['closed', 'cleared'])
    // A missing session is not the same as null: it is refused and doesn't sign the account out.
    await expect(call({ op: 'bind' })).rejects.toThrow('INVALID_DIAGNOSTIC_ORIGIN')
    // Operations other than `bind` reach the service with their whole payload, `op` included.
    expect(await call({ op: 'status', id: 1 })).toEqual({ answered: { op: 'status', id: 1 } })
  })
})
