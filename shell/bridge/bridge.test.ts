/*
 * Tests the road between a page and the shell: how payloads, answers and failures cross, when a
 * page's holdings are released, and how the bridge object treats events, deep links and the
 * interactive report. Each test builds its own room, opens pages in it and works through their
 * bridges, then checks the answers or what room.seen gathered. Where a message gives no promise to
 * await, settled lets the event loop turn before the check.
 */
import { describe, expect, it, vi } from 'vitest'
import { createBridgeRoom, TRACE_ID } from './bridge.fixture.ts'

/**
 * setImmediate runs after the promise callbacks already queued and those they queue in turn, so a
 * chain of plain promises is finished by then.
 */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve))

describe('commands of a page', () => {
  // The handler echoes its payload, so the third column is what the registry received. Anything
  // but a plain object arrives as {}. The panel commands get hostWebContentsId from the shell,
  // here 1 for the first page, even over a claimed 99; the cursor command's payload keeps the 99
  // it came with.
  it.each([
    ['desktop_get_cursor_point', undefined, {}],
    ['desktop_get_cursor_point', null, {}],
    ['desktop_get_cursor_point', 'text', {}],
    ['desktop_get_cursor_point', [1], {}],
    ['desktop_get_cursor_point', new Uint8Array(9), {}],
    ['desktop_get_cursor_point', { senderWebContentsId: 99 }, { senderWebContentsId: 99 }],
    ['browser_use_update_panel_bounds', { request: 'text' }, { request: { hostWebContentsId: 1 } }],
    [
      'browser_use_attach_panel',
      { request: { id: 'b', hostWebContentsId: 99 } },
      { request: { id: 'b', hostWebContentsId: 1 } },
    ],
  ])('reach %s with %j as %j', async (command, payload, received) => {
    const { registry, openPage } = createBridgeRoom()
    registry.register(command, (payload) => payload)
    const { bridge } = await openPage()
    expect(await bridge.invokeResult(command, payload)).toEqual(received)
  })

  // The padded name must be trimmed before the shell decides whose id to put in, or the id claimed
  // in the payload would get through.
  it.each(['agent_runtime_mcp_watch', '\tagent_runtime_mcp_watch ', 'agent_runtime_terminal_session_list'])(
    'carry the id of the page that sent them: %j',
    async (command) => {
      const room = createBridgeRoom()
      room.answerAgentRuntime = (command, payload) => ({ handled: true, value: { command, payload } })
      // This page takes id 1, so the 1 claimed below belongs to another page and the answer must
      // show the sender's own id instead.
      await room.openPage()
      const { bridge, page } = await room.openPage()
      const answer = await bridge.invoke(command, { senderWebContentsId: 1, server: 's' })
      expect(answer).toEqual({ command: command.trim(), payload: { senderWebContentsId: page.id, server: 's' } })
    },
  )

  it('fail as a rejection or as a value, as the page asked', async () => {
    const { registry, openPage } = createBridgeRoom()
    registry.register('desktop_open_new_window', () => {
      throw Object.assign(new Error('no display'), { code: 'NO_DISPLAY', details: { token: 't', tries: 2 } })
    })
    const { bridge } = await openPage()
    await expect(bridge.invoke('desktop_open_new_window')).rejects.toThrow('no display')
    const unhandled = 'DESKTOP_COMMAND_NOT_IMPLEMENTED: desktop_unheard_of'
    await expect(bridge.invoke('desktop_unheard_of')).rejects.toThrow(unhandled)
    // The failure that rejected above comes back here as a value with ok: false, which lets the
    // page read its code and details.
    expect(await bridge.invokeResult('desktop_open_new_window')).toMatchObject({
      ok: false,
      error: { message: 'no display', code: 'NO_DISPLAY', details: { tries: 2 } },
    })
    // This failure has no code of its own, so it gets the general one, and the message still names
    // the command.
    expect(await bridge.invokeResult('desktop_unheard_of')).toMatchObject({
      error: { code: 'DESKTOP_COMMAND_FAILED', message: unhandled },
    })
  })

  it('wait for the registry, all but the report of trouble; a failed start is tried again', async () => {
    const room = createBridgeRoom({ isStarted: false })
    room.registry.register('desktop_diagnostic_report', () => 'report')
    room.registry.register('desktop_get_cursor_point', () => 'point')
    const { bridge } = await room.openPage()
    let finish = () => {}
    const start = room.startRegistryPhase
    // The start hangs until finish is called, then runs the fixture's own start, which sets
    // isStarted. finish does nothing until a command has asked for the start and so captured the
    // resolver.
    room.startRegistryPhase = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)).then(start))

    const waiting = vi.fn()
    const answer = bridge.invoke('desktop_get_cursor_point').then(waiting)
    // This answer arrives while the start still hangs. Awaiting it also gives the first command
    // time to be answered too early, which the next line would catch.
    expect(await bridge.invoke('desktop_diagnostic_report')).toBe('report')
    expect(waiting).not.toHaveBeenCalled()
    finish()
    await answer
    expect(waiting).toHaveBeenCalledWith('point')

    // With the flag down the next command asks for a start again. Its rejection must reach the
    // caller and must not be kept, or the last call would get the old failure instead of a new
    // start.
    room.isStarted = false
    room.startRegistryPhase = () => Promise.reject(new Error('no database'))
    await expect(bridge.invoke('desktop_get_cursor_point')).rejects.toThrow('no database')
    room.startRegistryPhase = start
    expect(await bridge.invoke('desktop_get_cursor_point')).toBe('point')
  })
})

describe('what a page holds', () => {
  it('is released when it reloads and when it goes, once it holds something at all', async () => {
    const room = createBridgeRoom()
    const { window, page, bridge } = await room.openPage()
    // This command does not make the page a holder, so the reload after it releases nothing.
    await bridge.invokeResult('agent_runtime_terminal_session_open')
    await page.reload()
    expect(room.seen.released).toEqual([])

    // Two watches still make one release at the reload. Nothing handles them here, and
    // invokeResult turns that into a value, so the attempt alone marks the page as a holder. The
    // bridge is fetched anew because the page was reloaded.
    for (let index = 0; index < 2; index++) await room.bridgeOf(page).invokeResult('agent_runtime_mcp_watch')
    await page.reload()
    expect(room.seen.released).toEqual([page.id])
    window.destroy()
    // No command was sent after the second reload, yet the window's end releases once more: a
    // release at reload does not stop the page from being followed.
    expect(room.seen.released).toEqual([page.id, page.id])
  })

  it('is released again when a command outlived its page; after a reload only its answer is given back', async () => {
    const room = createBridgeRoom()
    const { window, page, bridge } = await room.openPage()
    const finish: (() => void)[] = []
    const value = { subscriptionId: 'late' }
    // Each command hangs until its own entry is called: finish[0] belongs to the call before the
    // reload, finish[1] to the one after it.
    room.answerAgentRuntime = () => new Promise((resolve) => finish.push(() => resolve({ handled: true, value })))
    const calls = [bridge.invokeResult('agent_runtime_mcp_watch')]
    await settled()
    await page.reload()
    calls.push(room.bridgeOf(page).invokeResult('agent_runtime_mcp_watch'))
    await settled()
    // Clears what the reload recorded, so the checks below see later releases only.
    room.seen.released.length = 0

    // The first watch answers after its document is gone, but the page lives on with a second
    // watch. A release by page id would take that one too, so only the late subscription is given
    // back, as an unwatch command.
    finish[0]?.()
    await settled()
    expect(room.seen.released).toEqual([])
    expect(room.seen.givenBack).toEqual([['agent_runtime_mcp_unwatch', { ...value, senderWebContentsId: page.id }]])
    // One release comes from the window's end, the second from the watch that finishes after it.
    window.destroy()
    finish[1]?.()
    await settled()
    expect(room.seen.released).toEqual([page.id, page.id])
  })
})

describe('the bridge object', () => {
  it('tells where the page runs, and nothing can be added to it', async () => {
    const { openPage } = createBridgeRoom()
    const { bridge } = await openPage()
    expect([bridge.platform, bridge.startupTraceId]).toEqual(['linux', TRACE_ID])
    expect(Object.isFrozen(bridge)).toBe(true)
  })

  it('brings an event to each listener until that one stops', async () => {
    const { openPage } = createBridgeRoom()
    const { bridge, page } = await openPage()
    const handler = vi.fn()
    // One function registered twice counts as two listeners. The first event calls it 2 times;
    // after stops[0] the second event calls it once more, which makes 3. Listeners kept in a set
    // of functions would fail here.
    const stops = [bridge.on('app-update', handler), bridge.on('app-update', handler)]
    expect(() => bridge.on('app-update', null as never)).toThrow(
      new TypeError('Desktop event handler must be a function'),
    )
    page.send('quillstead:event:app-update', { checking: true })
    await settled()
    expect(handler.mock.calls).toEqual(Array(2).fill([{ event: 'app-update', payload: { checking: true } }]))
    stops[0]?.()
    page.send('quillstead:event:app-update', {})
    await settled()
    expect(handler).toHaveBeenCalledTimes(3)
  })

  it('keeps deep links until the page listens for them', async () => {
    const { openPage } = createBridgeRoom()
    const { bridge, page } = await openPage()
    const first = vi.fn()
    const second = vi.fn()
    const send = (url: string) => page.send('quillstead:event:external-deep-link', { url })
    send('quillstead://task/1')
    send('quillstead://task/2')
    await settled()
    // The first listener receives the kept links 1 and 2 and thereby empties the store, so the
    // second one sees only link 3.
    bridge.on('external-deep-link', first)
    bridge.on('external-deep-link', second)
    send('quillstead://task/3')
    await settled()
    const urls = (handler: typeof first) => handler.mock.calls.map(([{ payload }]) => payload.url.at(-1))
    expect([urls(first), urls(second)]).toEqual([['1', '2', '3'], ['3']])
  })

  it('reports the first usable page of the application, once', async () => {
    const room = createBridgeRoom()
    const foreign = await room.openPage({ isForeign: true })
    const own = await room.openPage()
    // The foreign page reports first, and that must neither count nor use up the single report of
    // the application's own page.
    foreign.bridge.reportShellInteractive()
    await settled()
    expect(room.seen.interactive).toBe(0)
    own.bridge.reportShellInteractive()
    own.bridge.reportShellInteractive()
    await settled()
    expect(room.seen.interactive).toBe(1)
  })
})
