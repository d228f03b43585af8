/*
 * Runs the whole shell in a room with a host in memory and checks its life from start to end: the
 * phases, links from later launches, recovery from a failed start, and what quitting waits for.
 * Tests steer it by holding promises open or by making one neighbour fail once, then watch the
 * log, the host's record and the answers to pages. Since phases may go on after start resolves,
 * most conditions are polled with eventually.
 */
import { readFileSync } from 'node:fs'
import { access, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { WorkspaceFileContent, WorkspaceRecord } from '@quillstead/types/workspace-files'
import * as fc from 'fast-check'
import { describe, expect, it, vi } from 'vitest'
import { isQuillsteadIpcFailure } from '../bridge/ipc-failure.ts'
import { AGENT_RUNTIME_DEVICE_COMMANDS } from '../registry/agent-runtime-commands.ts'
import { QUILLSTEAD_KNOWN_COMMANDS } from '../registry/command-families.ts'
import { QUILLSTEAD_COMMAND_SCHEMAS } from '../registry/payload-schemas.ts'
import * as neighbours from './neighbours.ts'
import { createShellRoom, eventually, type ShellRoom } from './shell-room.fixture.ts'

// With spy, the functions keep their real behaviour until a test overrides them. Vitest hoists
// this call above the imports, so the shell gets the same spied module as the tests.
vi.mock('./neighbours.ts', { spy: true })

const TRACE_ID = '6f1c1d3e-8a55-4b0e-9c1f-0a2b3c4d5e6f'

describe('the start', () => {
  it('ends every phase, and only the device refuses', async () => {
    const room = await createShellRoom()
    await room.startUp()
    const { done, failed } = room.phases()
    // The room's device program exits with code 1 straight away, which is why this one phase fails
    // in an otherwise complete start. With the fifteen below, sixteen phases have ended.
    expect(failed).toEqual(['agent-runtime-device'])
    expect(done).toHaveLength(15)
    expect(room.host.windows.all()).toHaveLength(1)
    expect(room.host.record).toMatchObject({
      engineSwitches: { 'disk-cache-size': '268435456', 'media-cache-size': '67108864' },
      privilegedSchemes: expect.arrayContaining(['quillstead', 'tavel']),
      name: 'Quillstead Dev',
    })
    expect(room.host.record.menu.map(({ label }) => label)).toContain('File')
  })

  it('opens the window and keeps commands waiting while the storage is slow', async () => {
    const room = await createShellRoom()
    const storage = Promise.withResolvers<void>()
    // Holds just the next prewarm open until storage is resolved; later calls reach the real
    // function again.
    vi.mocked(neighbours.prewarmQuillsteadStateDb).mockReturnValueOnce(storage.promise)
    await room.start()
    await eventually(() => expect(room.phases().done).toContain('window-create'))
    await eventually(() => expect(room.phases().done).toContain('storage-migration'))

    const answered = vi.fn((answer: unknown) => answer)
    const commands = [
      room.bridge().invokeResult('quillstead_workspace_list').then(answered),
      room.bridge().invokeResult('desktop_claim_ambient_cue', { key: 'done' }).then(answered),
    ]
    // This command is answered although the storage is still held. Awaiting it also gives the two
    // commands sent earlier time to be answered wrongly, so the check that follows means
    // something.
    const collected = room.bridge().invokeResult('desktop_diagnostic_report', { op: 'collect' })
    expect(await collected).toMatchObject({ report: { size_bytes: expect.any(Number) } })
    expect(answered).not.toHaveBeenCalled()
    storage.resolve()
    // Promise.all keeps the order in which the commands were sent, and answered passes each value
    // through, so the results can be compared by position.
    expect(await Promise.all(commands)).toMatchObject([[{ kind: 'default' }], { claimed: true }])
  })

  it('tells pages and programs the id of its trace', async () => {
    // Given in capitals and expected back in small letters, both in the environment and on the
    // bridge: the id is normalised, not just copied.
    const given = await createShellRoom({ env: { QUILLSTEAD_STARTUP_TRACE_ID: TRACE_ID.toUpperCase() } })
    await given.startUp()
    expect(given.process.env).toMatchObject({
      QUILLSTEAD_STARTUP_TRACE_ID: TRACE_ID,
      QUILLSTEAD_ELECTRON_IS_PACKAGED: '0',
    })
    expect(given.bridge().startupTraceId).toBe(TRACE_ID)

    const invalid = await createShellRoom({ env: { QUILLSTEAD_STARTUP_TRACE_ID: 'mine' } })
    await invalid.startUp()
    // The text 'mine' is no id, so a new one of 36 characters takes its place and the start goes
    // on.
    expect(invalid.bridge().startupTraceId).toMatch(/^[0-9a-f-]{36}$/)
  })

  // An empty current value gives way to the older variable, so '' and '2000' lead to two seconds
  // after the epoch. The rejected values are a time far in the future, a fraction, and a number
  // below the range of Date. Null in the last column means that no launcher time may be used.
  it.each([
    ['1000', undefined, '1970-01-01T00:00:01.000Z'],
    ['', '2000', '1970-01-01T00:00:02.000Z'],
    ['99999999999999', undefined, null],
    ['1.5', undefined, null],
    ['-9007199254740991', undefined, null],
  ])('counts from the launcher, if its time makes sense: %j', async (current, legacy, startedAt) => {
    const room = await createShellRoom({
      env: { QUILLSTEAD_ELECTRON_LAUNCHED_AT_MS: current, TAVEL_ELECTRON_LAUNCHED_AT_MS: legacy },
    })
    await room.start()
    const [entry, main] = room.logged('[startup:trace]').map(([event]) => event as { startedAt: string })
    // Without a usable launcher time, the first trace event must carry the same start as the
    // second.
    expect(entry?.startedAt).toBe(startedAt ?? main?.startedAt)
  })

  it('leaves no trace when another instance runs', async () => {
    const room = await createShellRoom({ anotherInstanceRuns: true })
    await room.start()
    // This list belongs to the host and records a normal exit of the app; room.exitCodes is filled
    // by the process's reallyExit instead.
    expect(room.host.record.exitCodes).toEqual([0])
    expect(room.phases().done).toEqual([])
    await expect(access(room.host.record.userDataPath ?? '')).rejects.toThrow('ENOENT')
  })

  it('stops at an unknown channel, before it asks for anything', async () => {
    const room = await createShellRoom({ env: { QUILLSTEAD_ENV_CHANNEL: 'nightly' } })
    await expect(room.start()).rejects.toThrow('Unsupported QUILLSTEAD_ENV_CHANNEL: nightly')
    // A path still null shows that the channel is checked before the user data folder is set.
    expect(room.host.record.userDataPath).toBeNull()
  })

  it('ends with code 1 when the page engine cannot start', async () => {
    const room = await createShellRoom()
    // Has to be replaced before start is called, so that the shell waits on the rejecting promise.
    room.host.app.whenReady = () => Promise.reject(new Error('no engine'))
    // Resolves even though the engine fails; the failure shows up as a failed phase and as the
    // exit code.
    await room.start()
    await eventually(() => expect(room.exitCodes).toEqual([1]))
    expect(room.phases().failed).toContain('app-ready')
  })
})

describe('a later launch', () => {
  // Gives one list of addresses per window, in the order sent. [[]] therefore means one window
  // that has received no link, whereas [] would mean no window at all.
  const links = (room: ShellRoom) =>
    room.host.windows
      .all()
      .map(({ page }) =>
        page.sent
          .filter(({ channel }) => channel === 'quillstead:event:external-deep-link')
          .map(({ payload }) => (payload as { url: string }).url),
      )

  it('during the start gets its link into the one window, behind the link that began it', async () => {
    const room = await createShellRoom({ argv: ['runtime', 'main.js', 'quillstead://task/6'] })
    const page = Promise.withResolvers<void>()
    // Two gates split the start: engine holds it before the app is ready, and page holds it after
    // the window exists but before its content has loaded.
    room.host.answers.load = () => page.promise
    const engine = Promise.withResolvers<void>()
    room.host.app.whenReady = () => engine.promise
    const started = room.start()
    // Waits until the start has registered its schemes, so the launches below arrive in the middle
    // of it.
    await eventually(() => expect(room.host.record.privilegedSchemes).not.toEqual([]))
    room.host.secondLaunch(['runtime', '--flag', 'tavel://task/7', 'quillstead://task/8'])
    expect(room.host.openUrl('quillstead://task/9')).toBe(true)
    expect(room.host.openUrl('https://quillstead.example')).toBe(false)

    engine.resolve()
    await started
    await eventually(() => expect(room.phases().done).toContain('window-create'))
    // The window is there but its page has not loaded, so the links must still be held; one sent
    // now could be lost.
    expect(links(room)).toEqual([[]])
    page.resolve()
    await eventually(() =>
      expect(links(room)).toEqual([['quillstead://task/6', 'quillstead://task/7', 'quillstead://task/9']]),
    )
  })

  it('brings the window back, wherever it is', async () => {
    const room = await createShellRoom()
    await room.startUp()
    const [window] = room.host.windows.all()
    window?.minimize()
    // A launch without a link only restores and focuses the window, and sends nothing to its page.
    room.host.secondLaunch([])
    expect([window?.isMinimized(), window?.isFocused()]).toEqual([false, true])
    window?.hide()
    // The app address is no link to deliver, so the search goes on to task/1 behind it.
    room.host.secondLaunch(['quillstead://app/', 'quillstead://task/1'])
    expect([window?.isVisible(), window?.isFocused()]).toEqual([true, true])
    expect(links(room)).toEqual([['quillstead://task/1']])
  })
})

describe('a start that failed half-way', () => {
  it('is taken down, and a command of a page tries again', async () => {
    const room = await createShellRoom()
    // Spied on the prototype because the start creates the runtime itself and the test has no
    // instance to hold.
    const detach = vi.spyOn(BackgroundDeviceRuntime.prototype, 'detach')
    // Fails a single time, so the next attempt gets past this point and can meet the second cause.
    vi.mocked(neighbours.createAgentRuntimeDeviceCommandHandler).mockImplementationOnce(() => {
      throw new Error('no handler')
    })
    await room.start()
    await eventually(() => expect(room.phases().failed).toEqual(['domains']))
    expect(detach).toHaveBeenCalledOnce()
    // A second cause behind the first one is told as it is.
    vi.mocked(neighbours.registerComputerUseCommands).mockImplementationOnce(() => {
      throw new Error('no registrar')
    })
    // Each call sends the command afresh. The first makes the shell try again and fails in the
    // registrar; the second finds both one-time failures used up and succeeds.
    const answer = () => room.bridge().invokeResult('node_sandbox_get_init_state')
    expect(await answer()).toMatchObject({ error: { message: 'no registrar' } })
    expect(await answer()).toMatchObject({ ready: true })
    // Each cause appears once and in order: the retry got through domains and failed later, in
    // command-registry.
    expect(room.phases()).toMatchObject({ failed: ['domains', 'command-registry'] })
  })
})

it('answers whatever a page sends, and goes on', async () => {
  const room = await createShellRoom()
  await room.startUp()
  const anything = fc.anything({ withBigInt: true, withDate: true, withMap: true, withSet: true, withTypedArray: true })
  const commands: readonly string[] = [...QUILLSTEAD_KNOWN_COMMANDS, ...AGENT_RUNTIME_DEVICE_COMMANDS]
  // Chooses the command first, because the shape of a fitting payload depends on it. A command
  // without a schema has no field names, so its named variant is an empty object.
  const calls = fc.constantFrom(...commands).chain((command) => {
    const fields = Object.keys(QUILLSTEAD_COMMAND_SCHEMAS[command]?.fields ?? {})
    // No key is required, so payloads may lack some fields and hold values of odd types in others,
    // which gets further into a command than random data alone.
    const namedFields = fc.record(Object.fromEntries(fields.map((name) => [name, anything])), { requiredKeys: [] })
    return fc.tuple(fc.constant(command), fc.oneof(anything, namedFields))
  })
  const property = fc.property(calls, async ([command, payload]) => {
    const answer = await room.bridge().invokeResult(command, payload)
    if (isQuillsteadIpcFailure(answer)) expect(answer.error.message).not.toMatch(/undefined|not a function|Cannot /)
  })
  await fc.assert(property, { seed: 7, numRuns: 2000 })
  expect(room.exitCodes).toEqual([])
})

describe('the end', () => {
  it('waits for a text that an editor saves as its window closes', async () => {
    const room = await createShellRoom()
    await room.startUp()
    const [workspace] = (await room.bridge().invokeResult('quillstead_workspace_list')) as WorkspaceRecord[]
    const filePath = path.join(workspace?.path ?? '', 'notes.md')
    // The file must exist before it is read, since the write below names the identity and hash of
    // the content it expects to replace.
    await writeFile(filePath, '')
    const file = { workspace_id: workspace?.id, path: filePath }
    const read = (await room.bridge().invokeResult('workspace_read_local_file', file)) as WorkspaceFileContent
    // Eleven characters repeated 500,000 times make 5.5 million, enough for the write to be still
    // under way when quitting begins.
    const text = 'a long text'.repeat(500_000)
    // Not awaited on purpose: the quit below has to overlap with it.
    void room.bridge().invokeResult('workspace_write_local_text_file', {
      ...file,
      text,
      expected_file_identity: read.fileIdentity,
      expected_content_sha256: read.contentSha256,
    })
    await room.quit()
    // A synchronous read leaves no turn of the event loop in which a late write could still
    // finish. Comparing to a boolean keeps millions of characters out of a failure message.
    expect(readFileSync(filePath, 'utf8') === text).toBe(true)
  })

  it('releases every owner, the publications first', async () => {
    const room = await createShellRoom()
    await room.startUp()
    // Closing the only window is what ends the app here; room.quit is not called, yet the reason
    // logged below is before-quit.
    room.host.windows.all()[0]?.close()
    await eventually(() => expect(room.exitCodes).toEqual([0]))
    const names = room.logged('[shutdown] resource cleanup completed').map(([line]) => (line as { name: string }).name)
    // The cleanup lines are logged as each resource completes, so the first name shows what was
    // released first.
    expect(names[0]).toBe('artifact-publications')
    expect(names).toHaveLength(9)
    // Each logged entry is the list of arguments behind the text, hence the nested arrays: one
    // line with one object. The empty resourceFailures shows that no release failed.
    expect(room.logged('[shutdown] Quillstead resources released')).toMatchObject([
      [{ reason: 'before-quit', disposablesDisposed: 4, resourceFailures: [] }],
    ])
  })
})
