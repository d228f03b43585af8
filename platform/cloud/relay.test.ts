/*
 * Tests the relay against a running service, with accounts and devices that the fixture provides.
 * Where behaviour between proper devices matters, the tests use the fixture's connections: one
 * side registers and serves a project, the other opens lanes to it. Where a device has to
 * misbehave, or only the handshake counts, they speak HTTP or a bare WebSocket themselves.
 */
import { request } from 'node:http'
import { bytes, startRelayService } from '@quillstead/agent-device/src/projects/relay/relay.fixture'
import { frameOf, type ToRelay } from '@quillstead/agent-device/wire/relay-messages'
import { expect, test, vi } from 'vitest'
import WebSocket from 'ws'

type RelayService = Awaited<ReturnType<typeof startRelayService>>
type Address = Awaited<ReturnType<RelayService['person']>>['address']

test('only devices get in, and by their credential', async () => {
  const service = await startRelayService()
  const { address } = await service.person('ada@example.com')
  // Asks for the upgrade by plain HTTP, since that shows the status of a refusal. The headers
  // given come last and so replace the proper ones, which lets a case change a single thing.
  const statusFor = (headers: Record<string, string>) =>
    new Promise((resolve) => {
      const upgrade = { connection: 'upgrade', upgrade: 'websocket', 'sec-websocket-version': '13' }
      const key = { 'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==', authorization: `Bearer ${address.credential}` }
      const asked = request(address.url.replace('ws:', 'http:'), { headers: { ...upgrade, ...key, ...headers } })
      asked.on('response', ({ statusCode }) => resolve(statusCode))
      // A granted upgrade comes as this event and not as a response. The socket is of no further
      // use and would otherwise stay open.
      asked.on('upgrade', (_, socket) => {
        socket.destroy()
        resolve(101)
      })
      asked.end()
    })
  expect(await statusFor({})).toBe(101)
  // With a valid credential, a page's origin or a strange host is still refused with 403. Only a
  // wrong credential gives 401.
  expect(await statusFor({ origin: 'https://page.test' })).toBe(403)
  expect(await statusFor({ host: 'stranger.test' })).toBe(403)
  expect(await statusFor({ authorization: 'Bearer guessed' })).toBe(401)
})

test('whoever says what no device says is cut off', async () => {
  const service = await startRelayService()
  const { address } = await service.person('eve@example.com')
  const evenChannel: ToRelay = { type: 'open', channel: 2, project: crypto.randomUUID(), lane: 1 }
  // In turn: no JSON, JSON with an even channel, a frame of only three bytes, and a frame whose
  // content is one byte more than 64 KiB. Being cut off ends the socket, so each needs a new one.
  for (const sent of ['hello', JSON.stringify(evenChannel), new Uint8Array(3), frameOf(1, new Uint8Array(65_537))]) {
    const socket = await join(address)
    const closed = new Promise((resolve) => socket.on('close', resolve))
    socket.send(sent)
    await closed
  }
})

test('a device that takes nothing loses the lane on which too much waits', async () => {
  const service = await startRelayService()
  const ada = await service.person('ada@example.com')
  const home = ada.connect()
  const project = ada.project()
  home.relay.serve([project.id])
  await home.relay.register(project)

  const slow = await join(await ada.secondDevice())
  const opened = new Promise((resolve) => slow.once('message', resolve))
  const opening: ToRelay = { type: 'open', channel: 1, project: project.id, lane: 2 }
  slow.send(JSON.stringify(opening))
  // The answer has to be awaited before the pause, as a paused socket hands on no more messages.
  await opened
  slow.pause()
  slow.send(frameOf(1, bytes('flood')))
  // The lane is seen to end at the device that serves the project, as the slow one reads nothing
  // that could tell it.
  await vi.waitFor(() => expect(home.openLanes()).toBe(0))
  // Ends the connection without the closing handshake, for which a paused socket would have to
  // read.
  slow.terminate()
})

test('a lane that is open ends with the rights that opened it', async () => {
  const service = await startRelayService()
  const [ada, ben] = [await service.person('ada@example.com'), await service.person('ben@example.com')]
  const [home, guest] = [ada.connect(), ben.connect()]
  const project = ada.project()
  home.relay.serve([project.id])
  await home.relay.register(project)
  await service.invite(ada, ben, project.id)
  const lane = await guest.relay.open(project.id, 1)
  // Set up before the rights change, so that the rejection finds somebody waiting for it whenever
  // it comes.
  const ended = expect(lane.receive()).rejects.toThrow()
  // Reading is still allowed, and yet the open lane has to end, since it was opened with other
  // rights.
  const reader = { role: 'viewer', can_read: true, can_edit_files: false, can_start_run: false, revoke: false }
  const member = `/hosted-projects/${project.id}/members/${ben.id}`
  await service.ask(ada, 'PATCH', member, { expected_revision: 1, ...reader })
  await ended
  // With what is left to them they come back at once.
  await guest.relay.open(project.id, 1)
})

test('whoever was removed from a project can’t come back by the link that they know', async () => {
  const service = await startRelayService()
  const [ada, ben] = [await service.person('ada@example.com'), await service.person('ben@example.com')]
  const home = ada.connect()
  const project = ada.project()
  home.relay.serve([project.id])
  await home.relay.register(project)
  const rights = { role: 'collaborator', can_edit_files: true, can_start_run: false }
  // Nine uses and 86,400 seconds, which is a day, leave the link valid throughout: the test needs
  // three uses, so the last refusal can't come from a link that is used up.
  const link = { ...rights, target: { kind: 'link' }, expires_in_seconds: 86_400, max_redemptions: 9 }
  type Created = { invitation: { id: string }; secret: string }
  const created = await service.ask(ada, 'POST', `/hosted-projects/${project.id}/invitations`, link)
  const { invitation, secret } = created as Created
  const accept = () => service.ask(ben, 'POST', `/hosted-projects/invitations/${invitation.id}:accept`, { secret })
  // Accepting twice does no harm as long as nobody has been removed, so repeating it isn't what
  // gets refused at the end.
  await accept()
  await accept()
  const none = { role: 'viewer', can_read: false, can_edit_files: false, can_start_run: false }
  const member = `/hosted-projects/${project.id}/members/${ben.id}`
  await service.ask(ada, 'PATCH', member, { expected_revision: 1, ...none, revoke: true })
  await expect(accept()).rejects.toThrow()
})

/**
 * Connects without the device's own client, which leaves a test free to send what it likes and to
 * stop reading. It returns once the socket is open, since sending earlier would throw.
 */
async function join({ url, credential }: Address): Promise<WebSocket> {
  const socket = new WebSocket(url, { headers: { authorization: `Bearer ${credential}` } })
  await new Promise((resolve) => socket.on('open', resolve))
  return socket
}
