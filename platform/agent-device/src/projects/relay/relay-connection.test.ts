/*
 * Runs relay connections of owners and guests against a service started for each test. Every test
 * has the home serve and register a project first, then opens lanes from a guest and watches what
 * ends them: a revoked membership, a home that stops serving, a restart, the end of the sharing, a
 * logout or a flood. Refusals are told apart by their code, since being offline may pass while not
 * being allowed is an answer.
 */
import { HostedResidentState } from '@quillstead/agent-protocol/local_hosted_client'
import { expect, test, vi } from 'vitest'
import { RELAY_REFUSAL } from '../../../wire/relay-messages.ts'
import { RelayFailure } from './relay-connection.ts'
import { bytes, startRelayService, textOf } from './relay.fixture.ts'

const refused = (code: number) => expect.objectContaining({ code }) as unknown

test('a member reaches the home while they belong to the project, and nobody else does', async () => {
  const service = await startRelayService()
  const ada = await service.person('ada@example.com')
  const home = ada.connect()
  const project = ada.project()
  const { id: projectId } = project
  home.relay.serve([projectId])
  await home.relay.register(project)
  // Registering again must be harmless for the owner, so it is done twice on purpose.
  await home.relay.register(project)
  await vi.waitFor(() => expect(home.members).toMatchObject([{ principalId: ada.id, canEditFiles: true }]))

  const bea = await service.person('bea@example.com')
  const guest = bea.connect()
  // The home is being served, so this refusal is about membership and not about reach.
  await expect(guest.relay.open(projectId, 1)).rejects.toEqual(refused(RELAY_REFUSAL.notAllowed))
  await expect(guest.relay.register(project)).rejects.toEqual(refused(RELAY_REFUSAL.notAllowed))

  await service.invite(ada, bea, projectId)
  await vi.waitFor(() => expect(home.members).toHaveLength(2))
  expect(home.members[1]).toEqual({
    principalId: bea.id,
    name: 'bea',
    canRead: true,
    canEditFiles: true,
    canStartRun: false,
  })
  const lane = await guest.relay.open(projectId, 1)
  // A second lane to the same project with another purpose. The replies begin with purpose and
  // principal, as in `1 … one` and `3 … two`, which shows that records stay on their own lane and
  // that the home knows who sent them.
  const others = await guest.relay.open(projectId, 3)
  expect(lane.send(bytes('one'))).toBe(true)
  expect(others.send(bytes('two'))).toBe(true)
  expect(textOf(await lane.receive())).toBe(`1 ${bea.id} one`)
  expect(textOf(await others.receive())).toBe(`3 ${bea.id} two`)

  // Set up before the membership is revoked, so that a receive is already waiting when the lane
  // ends and its rejection has a handler from the start.
  const ended = expect(lane.receive()).rejects.toThrow()
  await service.ask(ada, 'PATCH', `/hosted-projects/${projectId}/members/${bea.id}`, {
    expected_revision: 1,
    role: 'viewer',
    can_read: false,
    can_edit_files: false,
    can_start_run: false,
    revoke: true,
  })
  await ended
  await vi.waitFor(() => expect(home.openLanes()).toBe(0))
  expect(home.members).toHaveLength(1)
  await expect(guest.relay.open(projectId, 1)).rejects.toEqual(refused(RELAY_REFUSAL.notAllowed))
})

test('lanes end with the sharing, the home and the sign-in, and a lost connection comes back', async () => {
  const service = await startRelayService()
  const ada = await service.person('ada@example.com')
  const bea = await service.person('bea@example.com')
  const home = ada.connect()
  const guest = bea.connect()
  const project = ada.project()
  const open = () => guest.relay.open(project.id, 2)
  home.relay.serve([project.id])
  await home.relay.register(project)
  await service.invite(ada, bea, project.id)

  home.relay.serve([])
  // Offline and not refused for good: the membership is still there, and serving again is enough
  // to get back in.
  await expect(open()).rejects.toEqual(refused(RELAY_REFUSAL.offline))
  home.relay.serve([project.id])
  // Opening is tried repeatedly, because the home may not be reachable at once after the call
  // above.
  let lane = await vi.waitFor(open)
  home.relay.configure(null)
  await expect(lane.receive()).rejects.toThrow()
  expect(home.relay.state()).toBe(HostedResidentState.STOPPED)

  home.relay.configure(ada.address)
  lane = await vi.waitFor(open)
  // Neither side is configured again after this, so the next lane opens only if both connections
  // come back by themselves.
  await service.restart()
  await expect(lane.receive()).rejects.toThrow()
  lane = await vi.waitFor(open)

  await home.relay.end(project.id)
  // Ending twice is accepted like registering twice. But an end is final: the registration below
  // is refused even for the owner.
  await home.relay.end(project.id)
  await expect(lane.receive()).rejects.toThrow()
  await expect(open()).rejects.toEqual(refused(RELAY_REFUSAL.notAllowed))
  await expect(home.relay.register(project)).rejects.toEqual(refused(RELAY_REFUSAL.notAllowed))

  await service.ask(bea, 'POST', '/auth/logout', {})
  await vi.waitFor(() => expect(guest.relay.state()).toBe(HostedResidentState.CONNECTING))
  await expect(open()).rejects.toBeInstanceOf(RelayFailure)
})

test('much that nobody takes ends its own lane, and no other', async () => {
  const service = await startRelayService()
  const ada = await service.person('ada@example.com')
  const home = ada.connect()
  const project = ada.project()
  home.relay.serve([project.id])
  await home.relay.register(project)
  // A second device of the owner, which needs no invitation.
  const guest = ada.connect(await ada.secondDevice())
  const flooded = await guest.relay.open(project.id, 2)
  const calm = await guest.relay.open(project.id, 1)
  // Nothing is ever received from this lane here. Of the two open lanes it must be the one that
  // goes, which the answer on the calm one proves.
  flooded.send(bytes('flood'))
  await vi.waitFor(() => expect(home.openLanes()).toBe(1))
  calm.send(bytes('still there'))
  expect(textOf(await calm.receive())).toBe(`1 ${ada.id} still there`)
})
