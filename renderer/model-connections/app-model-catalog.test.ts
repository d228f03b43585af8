/*
 * Runs the page's shared catalog with its real sources, while the http service and the desktop
 * bridge are scripted. The first test holds back the bridge's answers to choose when a load ends;
 * the second lets the agent become ready after a load. Both use the same module-level catalog, so
 * what one test leaves behind reaches the next.
 */
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { installDesktopClientPorts } from '../shell/bridge/desktop-client-ports.ts'
import { installApi, reply } from '../shell/http/http.fixture.ts'
import {
  completeModelCatalogWithAgent,
  emptyModelCatalogWithUser,
  modelCatalog,
  refreshModelCatalog,
} from './app-model-catalog.ts'
import { createModelConnectionPort } from './model-connection-port.ts'
import { providerRow } from './scripted-models.fixture.ts'

test('a refresh shows what was connected a moment ago, and the next user sees none of it', async () => {
  const user = ref('ann')
  emptyModelCatalogWithUser(() => user.value)
  const requests = installApi(() => reply({ status: 200, data: { models: [{ id: `cloud of ${user.value}` }] } }))
  const lists: PromiseWithResolvers<{ providers: ModelProviderRow[] }>[] = []
  // Bridge calls get their own promises in order: 0 is the running load, 1 the refresh, 2 the load
  // for the next user.
  installDesktopBridge(() => {
    lists.push(Promise.withResolvers())
    return lists.at(-1)!.promise
  })
  installDesktopClientPorts({ connections: createModelConnectionPort({ ready: async () => {} }) })
  const listed = () => modelCatalog.snapshot().models.map((model) => model.selection.modelId)

  const running = modelCatalog.load()
  await vi.waitFor(() => expect(lists).toHaveLength(1))
  const refresh = refreshModelCatalog()
  lists[0]!.resolve({ providers: [] })
  await running
  await vi.waitFor(() => expect(lists).toHaveLength(2))
  lists[1]!.resolve({ providers: [providerRow('halden', [{ id: 'new' }])] })
  await refresh
  expect(listed()).toEqual(['cloud of ann', 'new'])

  user.value = 'bea'
  // No tick is awaited: the user watcher flushes synchronously, so ann's models are gone once the
  // assignment returns.
  expect(modelCatalog.snapshot()).toMatchObject({ models: [], providers: [], status: 'idle' })
  const next = modelCatalog.load()
  await vi.waitFor(() => expect(lists).toHaveLength(3))
  lists[2]!.resolve({ providers: [] })
  await next
  expect(listed()).toEqual(['cloud of bea'])
  // One request each for the first load, the forced refresh and bea's load. Had the cached list
  // not been cleared, bea would have got ann's.
  expect(requests).toHaveLength(3)
})

test('what couldn’t be listed without the agent is listed once it is there', async () => {
  // Empties the catalog, but not the list that the cloud API keeps for a minute, so an earlier
  // cloud list may still turn up below.
  modelCatalog.reset()
  const isReady = ref(false)
  completeModelCatalogWithAgent(() => isReady.value)
  installApi(() => reply({ status: 200, data: { models: [{ id: 'of the cloud' }] } }))
  const { calls } = installDesktopBridge(() => ({ providers: [providerRow('halden', [{ id: 'own' }])] }))
  const ready = async () => {
    if (!isReady.value) throw new Error('The agent is not there')
  }
  installDesktopClientPorts({ connections: createModelConnectionPort({ ready }) })
  expect(await modelCatalog.load()).toMatchObject({ status: 'degraded' })
  isReady.value = true
  await vi.waitFor(() => expect(modelCatalog.snapshot().status).toBe('ready'))
  expect(modelCatalog.snapshot().models.map((model) => model.selection.modelId)).toContain('own')

  // Once they are there, a new start of the agent changes nothing.
  const asked = calls.length
  // The tick between the two changes matters: without it the watcher would compare true with true
  // and not run at all.
  isReady.value = false
  await nextTick()
  isReady.value = true
  await nextTick()
  expect([calls.length, modelCatalog.snapshot().status]).toEqual([asked, 'ready'])
})
