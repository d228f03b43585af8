/*
 * A table of catalog pages with the defect expected for each, undefined where the page is sound.
 * The failing pages start from parts that fit the binding and spoil one of them, so the message
 * shows which check caught it. All are read with the same cursor.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { HostedConversationCatalogSchema } from '@quillstead/agent-protocol/hosted_product_read'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { catalogDefect } from './catalog-defect.ts'

const binding = decodeReply(WorkspaceHomeBindingSchema, sampleBinding())
const summary = { workspaceId: SAMPLE_SCOPE.workspaceId }
const projectActivity = { summary, contextRevision: 1n }
/**
 * Fits the binding in epoch and revision, and its conversation lies behind the cursor.
 */
const row = { conversationId: id(2), head: { homeEpoch: 1n }, activity: { contextRevision: 1n } }

// A row may lack its activity, and a page may be empty. The regressed row repeats the cursor
// itself, which shows that the comparison is strict. A project activity without a summary is
// reported as a changed context, even though its revision fits.
test.each<[string | undefined, MessageInitShape<typeof HostedConversationCatalogSchema>]>([
  [undefined, { conversations: [row, { ...row, activity: undefined }], projectActivity }],
  [undefined, {}],
  ['Shared catalog cursor regressed', { conversations: [row, { ...row, conversationId: id(1) }] }],
  ['Shared project activity context changed', { projectActivity: { ...projectActivity, contextRevision: 2n } }],
  ['Shared project activity context changed', { projectActivity: { contextRevision: 1n } }],
  ['Shared project activity scope changed', { projectActivity: { summary: {}, contextRevision: 1n } }],
  ['Shared catalog epoch changed', { conversations: [{ ...row, head: { homeEpoch: 2n } }] }],
  ['Shared catalog context changed', { conversations: [{ ...row, activity: { contextRevision: 2n } }] }],
])('%s', (defect, catalog) => {
  expect(catalogDefect(create(HostedConversationCatalogSchema, catalog), id(1).value, binding)).toBe(defect)
})
