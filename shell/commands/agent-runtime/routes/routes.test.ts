/*
 * Checks four route tables by what they pass on, not by what real owners do. Most owners are
 * echoes that answer with the name and arguments of the call they got, so an expected answer is
 * also the expected call. Where a refusal, a wake-up or a side effect matters, hand-written fakes
 * and spies take the echo's place.
 */
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ArtifactMaterialization } from '@quillstead/types/artifacts'
import { expect, test, vi } from 'vitest'
import type { ArtifactPublicationOwner } from '../../../agent-runtime-device/artifact-publication-owner.ts'
import type { ArtifactMaterializer } from '../../../agent-runtime-device/artifact-materializer.ts'
import { PRODUCT_CONTEXT } from '../../../agent-runtime-device/product-port/port.fixture.ts'
import type { RuntimeProductPort } from '../../../agent-runtime-device/product-port/runtime-product-port.ts'
import { routeOf, type Routes, type SharedFileExports, type SharedProjectClients } from '../handler-state.ts'
import { artifactRoutes } from './artifacts.ts'
import { hostedProjectRoutes } from './hosted-projects.ts'
import { productRoutes } from './product.ts'
import { runtimeServiceRoutes } from './runtime-service.ts'

type Call = [operation: string, ...unknown[]]

/** An owner whose every operation answers its own call. */
function echo<Owner extends object>(): Owner {
  // The operation's name is whatever property was read, so no method has to be listed. Even `then`
  // reads as a function, which is why an echo must not itself be awaited: the promise would never
  // settle.
  const answer =
    (_: object, operation: string) =>
    async (...given: unknown[]) => [operation, ...given]
  return new Proxy({}, { get: answer }) as Owner
}

/**
 * Adds the prefix that the commands share, so the tables below can leave it out.
 */
const answerOf = (routes: Routes, command: string, payload: object) =>
  routeOf(routes, `agent_runtime_${command}`)!(payload as Record<string, unknown>)

/**
 * Every request for a client makes a new echo. That is harmless here because echoes keep no state.
 */
const runtime = { runtimeServiceClient: () => echo<RuntimeServiceClient>(), productContext: () => PRODUCT_CONTEXT }

// The expected calls pin position as well as value. With `conversation_id` in place of
// `conversationId`, the first argument of `submitMessage` is undefined and `'r'` stays second. The
// list rows show that left-out options arrive as `{}`.
test.each<[command: string, payload: object, call: Call]>([
  ['create_conversation', { request: 'r', idempotencyKey: 'k' }, ['createConversation', 'r', 'k']],
  ['list_conversations', {}, ['listConversations', {}]],
  ['list_conversation_catalog_v2', {}, ['listConversationCatalogV2', {}]],
  ['list_project_tasks', { projectId: 'p', conversationId: 'c' }, ['listProjectTasks', 'p', 'c', {}]],
  ['submit_message', { conversation_id: 'c', request: 'r' }, ['submitMessage', undefined, 'r', undefined]],
  [
    'edit_and_resubmit_message',
    { conversationId: 'c', targetMessageId: 'm', request: 'r', idempotencyKey: 'k' },
    ['editAndResubmitMessage', 'c', 'm', 'r', 'k'],
  ],
  [
    'apply_file_edits',
    { conversationId: 'c', sessionId: 's', request: 'r', idempotencyKey: 'k' },
    ['applyFileEdits', 'c', 's', 'r', 'k'],
  ],
  ['respond_interaction', { interactionId: 'i', request: 'r' }, ['respondInteraction', 'i', 'r', undefined]],
])('product_%s with %j', async (command, payload, call) => {
  const routes = productRoutes({ port: echo<RuntimeProductPort>, runtime, listProjectWorkspaces: async () => [] })
  expect(await answerOf(routes, `product_${command}`, payload)).toEqual(call)
})

/**
 * Serves as request and, in the row for approving a proposal, as the expected options too, since a
 * keyed call's options hold just the idempotency key.
 */
const request = { idempotencyKey: 'k' }

// A trailing undefined is a real argument: table routes pass options even when there are none. The
// routes for `skill_list`, `automation_list` and `hosted_status` call the client with one
// argument, so their rows end after it.
test.each<[command: string, payload: object, call: Call, wakes?: boolean]>([
  ['skill_list', {}, ['skillList', {}]],
  ['skill_inspect', {}, ['skillInspect', undefined, undefined]],
  ['skill_preview_save', { request }, ['skillSavePreview', request, { deadlineMs: 30_000 }]],
  ['evolution_approve_proposal', { request }, ['evolutionApproveEvolutionProposal', request, request]],
  ['evolution_inspect_agent', { request }, ['evolutionInspectAgent', request, undefined]],
  ['automation_list', {}, ['automationList', {}]],
  ['automation_create', { request }, ['automationCreate', request, undefined], true],
  ['standing_goal_create', { request }, ['standingGoalCreate', request, undefined]],
  ['hosted_status', { request }, ['hostedStatus', {}]],
  ['local_replica_maintenance', { request }, ['replicaMaintenance', request, { deadlineMs: 120_000 }]],
])('%s with %j', async (command, payload, call, wakes = false) => {
  const wakeAutomations = vi.fn()
  const routes = runtimeServiceRoutes({ runtime, controlPlane: echo(), wakeAutomations })
  expect(await answerOf(routes, command, payload)).toEqual(call)
  // Creating an automation must wake exactly once, while creating a standing goal must not wake at
  // all.
  expect(wakeAutomations).toHaveBeenCalledTimes(wakes ? 1 : 0)
})

test('what the device refuses wakes nobody, and what it must not get twice needs a key', async () => {
  const wakeAutomations = vi.fn()
  // Only deleting is defined, so the other two commands below must fail before they reach the
  // client.
  const refusing = { automationDelete: () => Promise.reject(new Error('no')) } as unknown as RuntimeServiceClient
  const routes = runtimeServiceRoutes({
    runtime: { ...runtime, runtimeServiceClient: () => refusing },
    controlPlane: echo(),
    wakeAutomations,
  })
  await expect(answerOf(routes, 'automation_delete', {})).rejects.toThrow('no')
  expect(wakeAutomations).not.toHaveBeenCalled()
  // The payload has no `request`, and taking the key out of undefined raises the TypeError. The
  // keyed handler is async, so it arrives as a rejection.
  await expect(answerOf(routes, 'evolution_reject_proposal', {})).rejects.toThrow(TypeError)
  // The list route isn't async, so its payload check throws synchronously. The async wrapper turns
  // that into the rejection that `rejects` needs. Even an empty `request` counts as payload here.
  await expect(async () => answerOf(routes, 'automation_list', { request: {} })).rejects.toMatchObject({
    code: 'INVALID_AGENT_RUNTIME_DEVICE_COMMAND_PAYLOAD',
  })
})

test('an artifact is a file before anything is done with it', async () => {
  const done: unknown[][] = []
  const materialize = vi.fn(async () => ({ path: '/a' }) as ArtifactMaterialization)
  const artifactMaterializer: ArtifactMaterializer = {
    ...echo<ArtifactMaterializer>(),
    // Keeps the arguments of each opening, so the test can tell that a failed materialization
    // never got this far.
    open: async (...given) => void done.push(given),
    // The second argument is the destination, so `/b` gives `/b/a`.
    exportTo: async (...given) => `${given[1] as string}/a`,
  }
  const routes = artifactRoutes({ publications: echo<ArtifactPublicationOwner>(), materialize, artifactMaterializer })
  expect(await answerOf(routes, 'product_open_artifact', {})).toEqual({ path: '/a' })
  expect(done).toEqual([[{ path: '/a' }, {}]])
  expect(await answerOf(routes, 'product_export_artifact', { destinationDir: '/b' })).toEqual({
    path: '/a',
    exportedPath: '/b/a',
  })
  // From here on materializing fails. The count of openings must stay at the one made above.
  materialize.mockRejectedValue(new Error('damaged'))
  await expect(answerOf(routes, 'product_open_artifact', {})).rejects.toThrow('damaged')
  expect(done).toHaveLength(1)
})

test('owners of shared projects are told which page asks', async () => {
  const owners = { clients: echo<SharedProjectClients>(), exports: echo<SharedFileExports>() }
  const routes = hostedProjectRoutes({ ...owners, runtime })
  const page = { senderWebContentsId: 7 }
  expect(await answerOf(routes, 'hosted_client_status', { ...page, connectionHandle: 'h' })).toEqual(['status', 7, 'h'])
  // The echo answers an array, so null shows that the route replaces the owner's answer.
  expect(await answerOf(routes, 'hosted_client_close', { ...page, connectionHandle: 'h' })).toBeNull()
  const part = { exportHandle: 'h', offset: '0', bytes: 'b' }
  expect(await answerOf(routes, 'hosted_export_write', { ...page, ...part })).toEqual(['write', 7, 'h', '0', 'b'])
  // This payload has a page but no handle, which must be refused and not taken as a wish to close
  // everything.
  await expect(answerOf(routes, 'hosted_client_close', page)).rejects.toMatchObject({
    code: 'INVALID_HOSTED_CLIENT_HANDLE',
  })
})
