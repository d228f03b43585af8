/*
 * Runs the upload, installation and library controllers, and the installation controls, against
 * mocked ports. A test sets what a port answers next, calls the controller and checks the phase it
 * reports, so the order of the calls is the scenario. Command ids are counted up, which tells a
 * command that is sent again from a new one.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AccountLibrarySkill, SkillArchiveUploadPort, SkillLibraryPort } from '../owner/market-ports.ts'
import type { InstalledMarketSkill, SkillImportClient } from '../service/skill-import-client.ts'
import type { SkillImportOperation } from '../service/skill-import-operation.ts'
import { createSkillArchiveUploadController, type SkillArchiveUploadState } from './skill-archive-upload-controller.ts'
import { ARCHIVE, importOperation, TARGET, uploadOperation } from './skill-imports.fixture.ts'
import { createSkillInstallationController } from './skill-installation-controller.ts'
import { createSkillLibraryController, type SkillLibraryState } from './skill-library-controller.ts'
import SkillInstallationControls from './SkillInstallationControls.vue'

/**
 * By default an upload is accepted, a resume completes it, and observe knows of no command. Tests
 * replace single answers with the "Once" mocks, after which these defaults hold again.
 */
function openUpload() {
  let commands = 0
  const port = {
    pick: vi.fn<SkillArchiveUploadPort['pick']>(async () => ARCHIVE),
    release: vi.fn<SkillArchiveUploadPort['release']>(),
    upload: vi.fn<SkillArchiveUploadPort['upload']>(async (_, commandId) => uploadOperation(commandId, 'accepted')),
    observe: vi.fn<SkillArchiveUploadPort['observe']>(async () => undefined),
    resume: vi.fn<SkillArchiveUploadPort['resume']>(async (commandId) => uploadOperation(commandId, 'completed')),
    list: vi.fn<SkillArchiveUploadPort['list']>(async () => ({ operations: [] })),
    newCommandId: () => `command-${++commands}`,
  }
  const controller = createSkillArchiveUploadController(port)
  let state!: SkillArchiveUploadState
  controller.subscribe((next) => (state = next))
  // A getter, because each published state replaces the variable. A plain value would stay at what
  // it was when this function returned.
  return { port, controller, state: () => state }
}

test('an archive that never arrived is sent again as the same one, and let go once it is there', async () => {
  const { port, controller, state } = openUpload()
  await controller.pick()
  // The broken call leaves open whether the archive arrived. observe then answers undefined by
  // default, which turns 'unknown' into 'unaccepted'.
  port.upload.mockRejectedValueOnce(new Error('The connection broke'))
  await controller.upload()
  expect(state().phase).toBe('unknown')
  await controller.refresh()
  expect(state().phase).toBe('unaccepted')
  await controller.upload()
  // A second id here would mean a new upload, not the first one sent again.
  expect(port.upload.mock.calls.map(([, commandId]) => commandId)).toEqual(['command-1', 'command-1'])
  // The command is accepted but has not ended, so the archive is still held. The resume below
  // completes it.
  expect(port.release).not.toHaveBeenCalled()
  await controller.resume()
  expect(port.release).toHaveBeenCalledExactlyOnceWith(ARCHIVE)
  expect(state()).toMatchObject({ phase: 'completed', selection: undefined, recent: [{ status: 'completed' }] })

  // What has ended stays as it was.
  const receipt = { skillId: 'another', skillVersionId: 'version', pointerVersion: '1', createdVersion: true }
  // Command and status are the same as before, but the receipt names 'another' where the fixture's
  // says 'skill'.
  port.observe.mockResolvedValueOnce(uploadOperation('command-1', 'completed', { receipt }))
  await controller.refresh()
  expect(state()).toMatchObject({ phase: 'unknown', error: { code: 'invalid' } })
  // While the outcome is unknown, no other archive can be picked.
  await expect(controller.pick()).rejects.toMatchObject({ code: 'not_recoverable' })
})

test('an earlier upload takes the place of the chosen archive, and nothing is held when the dialog goes', async () => {
  const { port, controller, state } = openUpload()
  const [first, second] = [uploadOperation('old', 'accepted'), uploadOperation('older', 'conflict')]
  // The cursor marks that more follows. loadRecent(true) then adds the second page behind the
  // first instead of replacing it.
  port.list.mockResolvedValueOnce({ operations: [first], cursor: 'next' })
  await controller.loadRecent()
  port.list.mockResolvedValueOnce({ operations: [second] })
  await controller.loadRecent(true)
  expect(state().recent).toEqual([first, second])
  await controller.pick()
  port.observe.mockResolvedValueOnce(first)
  await controller.select('old')
  expect(state()).toMatchObject({ phase: 'accepted', commandId: 'old' })
  // The archive picked just before is given up in favour of the command 'old'.
  expect(port.release).toHaveBeenCalledOnce()

  const late = openUpload()
  // Resolved by hand, so that close comes while the pick is still pending. The archive that
  // arrives afterwards has to be released all the same.
  const picked = Promise.withResolvers<typeof ARCHIVE>()
  late.port.pick.mockReturnValueOnce(picked.promise)
  const picking = late.controller.pick()
  late.controller.close()
  picked.resolve(ARCHIVE)
  await picking
  expect(late.port.release).toHaveBeenCalledOnce()
  await expect(late.controller.refresh()).rejects.toMatchObject({ code: 'not_recoverable' })
})

/**
 * Acts as a small account: an import marks the skill as installed and remembers its command, and
 * later calls of observe and readInstalled answer from that. An import whose answer a test
 * replaces leaves no trace here, as if the command had never arrived.
 */
function scriptInstallation() {
  let commands = 0
  let installed: InstalledMarketSkill | undefined
  const known = new Map<string, SkillImportOperation>()
  return {
    import: vi.fn<SkillImportClient['import']>(async ({ commandId }) => {
      installed = { skillId: 'skill', skillVersionId: 'version', available: true }
      known.set(commandId, importOperation(commandId, 'completed'))
      return known.get(commandId)!
    }),
    observe: vi.fn<SkillImportClient['observe']>(async (commandId) => known.get(commandId)),
    resume: vi.fn<SkillImportClient['resume']>(async (commandId) => importOperation(commandId, 'completed')),
    recover: vi.fn<SkillImportClient['recover']>(async () => undefined),
    readInstalled: async () => installed,
    newCommandId: () => `command-${++commands}`,
  }
}

test('an installation whose answer is lost or belongs to another version is asked about, never begun anew', async () => {
  const port = scriptInstallation()
  const controller = createSkillInstallationController(port, TARGET)
  // The phase is still 'unloaded', so install refuses before it takes a command id. That is why
  // the first import below is command-1.
  await expect(controller.install()).rejects.toMatchObject({ code: 'not_recoverable' })
  await controller.refresh()
  // The skill's id stands in the place of the version's, so the answer belongs to another target
  // and is refused.
  const other = { marketVersionId: TARGET.marketSkillId }
  port.import.mockResolvedValueOnce(importOperation('command-1', 'completed', other))
  await controller.install()
  expect(controller.current()).toMatchObject({ phase: 'unknown', error: { code: 'invalid' } })
  // The replaced answer never reached the map of known commands, so observe gives undefined and
  // the phase becomes 'unaccepted'.
  await controller.refresh()
  expect(controller.current().phase).toBe('unaccepted')
  await controller.retryUnaccepted()
  expect(port.import.mock.calls.map(([{ commandId }]) => commandId)).toEqual(['command-1', 'command-1'])
  expect(controller.current()).toMatchObject({ phase: 'completed', installed: { available: true } })
})

test('whoever shows the skill is told of a change, not of how it was', async () => {
  const access = { isOn: false, read: async () => access.isOn, enable: async () => {}, disable: async () => {} }
  // Flips the flag that read returns, so the controls find the new access when they ask again.
  access.enable = async () => void (access.isOn = true)
  const installation = scriptInstallation()
  const controls = mount(SkillInstallationControls, { props: { target: TARGET, installation, access } })
  // Registered before the first assertion, so the component is unmounted even if one fails.
  onTestFinished(() => controls.unmount())
  await flushPromises()
  // Loading the state on mount is not a change, so nothing may be emitted yet.
  expect(controls.emitted('changed')).toBeUndefined()
  // Each press adds exactly one event. The first installs the skill while its access still reads
  // false, and the second turns the access on.
  for (const times of [1, 2]) {
    // First "Install application", then "Enable for this Agent".
    await controls.find('button').trigger('click')
    await flushPromises()
    expect(controls.emitted('changed')).toHaveLength(times)
  }
  expect(access.isOn).toBe(true)
})

test('a skill of the account is changed only as it was shown', async () => {
  const skill: AccountLibrarySkill = {
    skillId: 'skill',
    skillVersionId: 'version',
    pointerVersion: '1',
    installed: true,
    enabled: true,
  }
  // The mock replaces this variable and leaves the object alone, so skill keeps pointerVersion '1'
  // while present moves on to '2'.
  let present = skill
  const setAvailability = vi.fn<SkillLibraryPort['setAvailability']>(async (_, { installed, enabled }) => {
    present = { ...present, installed, enabled, pointerVersion: '2' }
  })
  // The controller is given only these two methods, and the cast covers the rest of the port.
  const library = { list: async () => [present], setAvailability } as unknown as SkillLibraryPort
  const access = { read: async () => true, enable: vi.fn(), disable: vi.fn(async () => {}) }
  const controller = createSkillLibraryController(library, skill, access)
  let state!: SkillLibraryState
  controller.subscribe((next) => (state = next))
  await controller.refresh()
  expect(state).toMatchObject({ phase: 'ready', agentEnabled: true })
  const off = { saved: true, installed: false, enabled: false }
  expect(await controller.setAvailability(skill, off)).toBe(true)
  // The same call as before, but skill is out of date by now: it has pointerVersion '1' and the
  // account has '2'.
  expect(await controller.setAvailability(skill, off)).toBe(false)
  // Nobody can use it now.
  expect(state.agentEnabled).toBeUndefined()
  // The record passed here is the current one, with installed false, and the call is still
  // refused.
  expect(await controller.setAgentAccess(present, false)).toBe(false)
  // Only the version id differs from the last record, and that is enough for 'changed'.
  present = { ...present, skillVersionId: 'next' }
  await controller.refresh()
  expect(state.phase).toBe('changed')
})
