/*
 * Opens a browser on one fake device that lends one folder with one entry, then reads that entry.
 * The tests check how the bytes become a preview, and which message each failure gives.
 */
import { create } from '@bufbuild/protobuf'
import { DeviceResourceKind, HostedDeviceResourceFactsSchema } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceSourceSchema,
  HostedDeviceResourceSourcesSchema,
  LentDirectorySchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { DeviceResourceError } from '../hosted/shared-errors.ts'
import { useResourceBrowser } from './use-resource-browser.ts'

const SOURCE = create(HostedDeviceResourceSourceSchema, { peerSessionId: 'device' })
const FOLDER = {
  source: SOURCE,
  facts: create(HostedDeviceResourceFactsSchema, { resource: { kind: DeviceResourceKind.DIRECTORY } }),
  displayName: 'photos',
}
/**
 * Kind 1 makes openEntry read the entry; kind 2 would list it.
 */
const LISTED = create(LentDirectorySchema, { entries: [{ name: 'note', kind: 1 }] })
/**
 * 32,767 times "a" and then the first byte of a three-byte UTF-8 character: 32,768 bytes, just the
 * length at which a preview counts as cut.
 */
const CUT = new Uint8Array([...new Uint8Array(32_767).fill(97), 0xe4])

async function open(content: () => Uint8Array) {
  const resources = {
    sources: async () => create(HostedDeviceResourceSourcesSchema, { sources: [SOURCE] }),
    catalog: async () => ({ resources: [FOLDER] }),
    list: async () => LISTED,
    read: vi.fn(async () => content()),
  }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const browser = scope.run(() => useResourceBrowser({ port: { resources } }))!
  // The composable loads the sources by itself. Until that is over it is busy, and openSource
  // would be ignored.
  await vi.waitFor(() => expect(browser.sources.value.items).toHaveLength(1))
  await browser.openSource(SOURCE)
  await browser.openResource(FOLDER)
  return { browser, resources }
}

// The program is valid UTF-8 but holds a zero byte, so it has no text. The last row isn't valid
// UTF-8 and gets its text from the fallback decoder.
test.each([
  ['text', new TextEncoder().encode('Hello'), 'Hello'],
  ['a text that was cut within a character', CUT, 'a'.repeat(32_767)],
  ['a program', new Uint8Array([72, 0, 72]), undefined],
  ['another encoding', new Uint8Array([71, 114, 0xf6, 0xdf, 101]), 'Größe'],
])('%s is shown as what it is', async (_, content, text) => {
  // Each read gets a copy, because the browser overwrites the bytes with zeros after decoding
  // them.
  const { browser, resources } = await open(() => content.slice())
  await browser.openEntry(LISTED.entries[0]!)
  expect(resources.read).toHaveBeenCalledWith(FOLDER, 'note')
  expect(browser.preview.value).toEqual({ name: 'note', byteCount: content.length, text })
})

test('whoever took their folder back is told apart from whoever is away', async () => {
  // Handed out one per read: code 1 means that access has ended, code 6 stands for any other
  // failure.
  const failures = [new DeviceResourceError(1), new DeviceResourceError(6)]
  const { browser } = await open(() => {
    throw failures.shift()!
  })
  await browser.openEntry(LISTED.entries[0]!)
  expect(browser.error.value).toBe('sharedProject.resourceAccessDenied')
  await browser.openEntry(LISTED.entries[0]!)
  expect(browser.error.value).toBe('sharedProject.resourceReadUnavailable')
})
