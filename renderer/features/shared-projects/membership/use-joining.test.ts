/*
 * Plays the way from a pasted invitation to a joined project against a fake service. start() runs
 * useJoining in a scope of its own and returns its state together with the fakes, so a test can
 * edit the address, change the login or end the scope. The fakes preview and accept the same
 * project unless a test replaces them. Messages are compared with their translation keys.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-client.ts'
import type { InvitationPreview, ProjectMembership } from '../hosted/cloud/collaboration-service-client.ts'
import { type InvitationService, useJoining } from './use-joining.ts'

/**
 * Codes of different letters share the id and differ only after the dot, which is enough to count
 * as an edit.
 */
const code = (letter: string) => `3f0c1b52-8a44-4c0e-9d0c-0f1d6a1f8a11.${letter.repeat(43)}`
const linkFrom = (origin: string) => `${origin}/shared-projects#project-invitation=${code('a')}`

function start(changes: Partial<InvitationService> = {}) {
  const service = {
    invitationEntryPoint: vi.fn(async () => 'https://desk.test/shared-projects'),
    previewInvitation: vi.fn(async () => ({ projectId: 'novel' }) as InvitationPreview),
    acceptInvitation: vi.fn(async () => ({ projectId: 'novel' }) as ProjectMembership),
    ...changes,
  }
  // A ref, so that a test can change who is signed in and set off the watcher.
  const login = ref('ada')
  const [onBusy, onJoined] = [vi.fn(), vi.fn()]
  // The watchers and the cleanup of useJoining belong to this scope. Stopping it stands for
  // closing the dialog.
  const scope = effectScope()
  const joining = scope.run(() =>
    useJoining({ service, loginIdentity: () => login.value, prepareConnection: async () => {}, onBusy, onJoined }),
  )!
  return { ...joining, service, login, onBusy, onJoined, stop: () => scope.stop() }
}

test('an invitation is shown first, and accepted when it is sent again as it is', async () => {
  const { address, submit, open, preview, service, onJoined, onBusy } = start()
  await open(linkFrom('https://desk.test'))
  expect(preview.value).toEqual({ projectId: 'novel' })
  address.value = code('b')
  // Holds without waiting, since the edit resets the preview synchronously.
  expect(preview.value).toBeNull()
  await submit()
  // The edit took the first preview away, so this submit only fetches another.
  expect(service.acceptInvitation).not.toHaveBeenCalled()
  await submit()
  // Once by open() and once by the first submit. The second submit accepts without a new preview.
  expect(service.previewInvitation).toHaveBeenCalledTimes(2)
  expect(onJoined.mock.calls).toEqual([['novel']])
  expect(onBusy).toHaveBeenLastCalledWith(false)
})

test('an invitation in the window’s own address was meant for this workbench', async () => {
  const { open, preview } = start()
  // The fake names another entry point, yet the window's own origin is enough.
  await open(linkFrom(location.origin))
  expect(preview.value).toEqual({ projectId: 'novel' })
})

test.each([
  ['nothing that can be read', 'an invitation', 'sharedProject.invalidCode'],
  ['an address that had lost its invitation', '', 'sharedProject.invalidCode'],
  ['one of another workbench', linkFrom('https://other.test'), 'sharedProject.inviteDifferentWorkbench'],
])('%s is asked about', async (_, address, message) => {
  const { open, error, service } = start()
  // The empty address gets its message from open() itself, without a submit. The other two fail
  // inside submit, before any preview is asked for.
  await open(address)
  expect(error.value).toBe(message)
  expect(service.previewInvitation).not.toHaveBeenCalled()
})

test.each([
  ['over', 404, 'sharedProject.inviteOver'],
  ['for somebody else', 403, 'sharedProject.inviteForOther'],
])('an invitation that is %s says so', async (_, status, message) => {
  const refuse = () => Promise.reject(new CollaborationServiceError('noAccess', { status }))
  const { open, error } = start({ previewInvitation: refuse })
  await open(code('a'))
  expect(error.value).toBe(message)
})

test('whoever has to sign in again is told so, until somebody else is there', async () => {
  const refuse = () => Promise.reject(new CollaborationServiceError('loginOver', { status: 401 }))
  const { open, isSignInNeeded, address, login } = start({ previewInvitation: refuse })
  await open(code('a'))
  expect(isSignInNeeded.value).toBe(true)
  login.value = 'bea'
  // The login watcher isn't synchronous like that of the address, so it needs a tick.
  await nextTick()
  expect([isSignInNeeded.value, address.value]).toEqual([false, ''])
})

test('what comes too late changes nothing', async () => {
  const answer = Promise.withResolvers<InvitationPreview>()
  const { open, address, preview, isBusy, onBusy, stop } = start({ previewInvitation: () => answer.promise })
  const opened = open(code('a'))
  await vi.waitFor(() => expect(isBusy.value).toBe(true))
  address.value = code('b')
  // The edit itself ends the busy state, although the answer is still outstanding.
  expect(isBusy.value).toBe(false)
  // By now the signal of this attempt is aborted, so its answer must not bring a preview back.
  answer.resolve({ projectId: 'novel' } as InvitationPreview)
  await opened
  expect(preview.value).toBeNull()
  stop()
  expect(onBusy).toHaveBeenLastCalledWith(false)
})

test('a membership of another project is no success', async () => {
  const elsewhere = async () => ({ projectId: 'another' }) as ProjectMembership
  const { open, submit, error, onJoined } = start({ acceptInvitation: elsewhere })
  await open(code('a'))
  // The preview promised novel but the service answers another, so onJoined must not be called.
  await submit()
  expect(error.value).toBe('sharedProject.inviteMismatch')
  expect(onJoined).not.toHaveBeenCalled()
})
