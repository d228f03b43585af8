/*
 * Guards two promises of the generated schemas that the compiler does not check: messages keep
 * their index within their file, and method names are unique across all services. The generated
 * modules are loaded once, before the tests are defined, into a map that both tests read.
 */
import { globSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { DescFile } from '@bufbuild/protobuf'
import { expect, test } from 'vitest'

const PACKAGE = 'quillstead/agent/v1'
const folder = path.join(import.meta.dirname, '../gen', PACKAGE)

const files = new Map<string, DescFile>()
for (const file of globSync('*_pb.js', { cwd: folder })) {
  const module = (await import(pathToFileURL(path.join(folder, file)).href)) as Record<string, DescFile>
  // The key is the name that the descriptor gives itself, such as "quillstead/agent/v1/records",
  // not the path of the module.
  for (const name in module) if (name.startsWith('file_')) files.set(module[name]!.name, module[name]!)
}

// Peers may address messages by their place in the file: new ones go to the end.
test.each([
  ['file_query', { 9: 'FileQueryReference', 15: 'QueryFilesResponse', 17: 'InspectFileResponse' }],
  ['file_query', { 20: 'ReadFileQueryResponse', 27: 'OpenFileQueryResponse' }],
  ['records', { 0: 'DomainEvent', 2: 'LedgerRecord' }],
  ['runtime', { 56: 'GetConversationResponse', 108: 'ListConversationRecordsResponse' }],
  ['runtime', { 121: 'ConversationProjectionSnapshot', 123: 'GetConversationProjectionResponse' }],
  ['runtime', { 124: 'ConversationProjectionWindowCursor', 126: 'GetConversationProjectionWindowResponse' }],
  ['local_runtime', { 61: 'SkillInventory' }],
  ['local_executor_consent', { 0: 'LocalExecutorConsentReview' }],
  ['hosted_workspace_transfer', { 0: 'WorkspaceTransferRequest', 12: 'WorkspaceTransferReply' }],
  ['hosted_product_read', { 17: 'HostedProductChanged' }],
  ['hosted_product_recovery', { 5: 'HostedRecoveryCommand' }],
  ['hosted_product_transfer', { 0: 'HostedProductRequest', 3: 'HostedProductReply' }],
  ['hosted_file_query', { 0: 'HostedFileQueryRequest', 3: 'HostedFileQueryReply' }],
])('keeps the messages of %s in their places: %o', (file, places) => {
  // A file that is not found gives undefined for each place, so a renamed file fails as well.
  const messages = files.get(`${PACKAGE}/${file}`)?.messages
  // A message inserted at the front of `file_query` would move `FileQueryReference` from 9 to 10,
  // and the comparison would show which name now stands at 9.
  expect(Object.fromEntries(Object.keys(places).map((place) => [place, messages?.[Number(place)]?.name]))).toEqual(
    places,
  )
})

test('no two services have a method of the same name', () => {
  const services = [...files.values()].flatMap((file) => file.services)
  const names = services.flatMap((service) => service.methods).map((method) => method.localName)
  // `indexOf` gives the first place of a name, so only repetitions pass the filter, and a failure
  // lists them by name.
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([])
  // Without any services the check above would pass on an empty list; a known method shows that
  // they were loaded.
  expect(names).toContain('standingGoalList')
})
