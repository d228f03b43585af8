/*
 * Runs the sharing client against a sample device. It covers the way from private to active,
 * answers that don't fit the request, the switching on of the device, and the sentences for
 * errors. The sample records what it was asked, which shows that some refusals happen before
 * anything is sent.
 */
import { id } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { ensureHostedResidentEnabled } from './hosted-resident.ts'
import { ProjectSharingClient } from './project-sharing-client.ts'
import { SAMPLE_WORKSPACE, SampleSharingDevice } from './sharing-device.fixture.ts'
import { sharingErrorMessage } from './sharing-error-message.ts'

/**
 * Null makes a directory, a leading arrow a link, and any other string the content of a file:
 * "plan" has 4 bytes.
 */
const FILES = { docs: null, 'docs/plan.md': 'plan', start: '-> docs/plan.md' }
const OPERATION = id(31).value
/**
 * One byte less than the 32 that a digest must have.
 */
const SHORT = new Uint8Array(31)

function open(phase?: number) {
  const device = new SampleSharingDevice(FILES, phase)
  return { device, client: new ProjectSharingClient(device.send) }
}

test('an owner shares what they have read, and nothing else', async () => {
  const { client, device } = open()
  // Asked without an operation, so none is compared, and a private folder reports none.
  expect(await client.status(SAMPLE_WORKSPACE)).toMatchObject({ phase: 'private', operationId: undefined })
  const prepared = await client.prepare(SAMPLE_WORKSPACE, OPERATION, 'Open studios')
  // The answer to prepare brings no review, so there is nothing yet that could be confirmed.
  await expect(client.confirm(prepared)).rejects.toThrow('请先查看完整披露清单')
  const selection = { conversations: [id(41).value], excludedPaths: ['docs/prices'], includedDefaultPaths: ['.env'] }
  const reviewed = await client.review(SAMPLE_WORKSPACE, OPERATION, selection)
  // The device's list counts, not the selection: node_modules is left out although the owner named
  // only docs/prices.
  expect(reviewed.review).toEqual({
    conversations: device.conversations.map((title, index) => ({ id: id(41 + index).value, title })),
    contentCount: 57,
    excludedPaths: ['node_modules', 'docs/prices'],
    files: [
      { path: 'docs', kind: 'directory' },
      { path: 'docs/plan.md', kind: 'file', bytes: 4n },
      { path: 'start', kind: 'link' },
    ],
  })
  // Each of these two attempts spoils one condition of an otherwise complete review: first the
  // list is missing, then the digest is too short.
  await expect(client.confirm({ ...reviewed, review: undefined })).rejects.toThrow('请先查看完整披露清单')
  const short = { ...reviewed, reviewDigest: new Uint8Array(31) }
  await expect(client.confirm(short)).rejects.toThrow('请先查看完整披露清单')
  // The last request is still the review, so the refused confirmations never reached the device.
  expect(device.asked.at(-1)).toBe('review')
  expect(await client.confirm(reviewed)).toMatchObject({ phase: 'active', review: undefined })
})

type Reply = Parameters<SampleSharingDevice['tamper']>[0]

// Each row spoils one part of the answer. The client checks workspace and operation first, then
// the phase, the digest, the disclosure and the files, so a row for a later check leaves the
// earlier ones intact.
test.each<[string, string, (reply: Reply) => object]>([
  [
    'another workspace',
    '分享状态与当前项目不一致',
    (reply) => ({ ...reply, status: { ...reply.status, workspaceId: id(1) } }),
  ],
  [
    'another operation',
    '分享状态与当前项目不一致',
    (reply) => ({ ...reply, status: { ...reply.status, operationId: id(1) } }),
  ],
  ['a phase that nobody knows', '无法识别分享状态', (reply) => ({ ...reply, status: { ...reply.status, phase: 9 } })],
  [
    'a cut digest',
    '校验信息不完整',
    (reply) => ({ ...reply, status: { ...reply.status, reviewDigest: { value: SHORT } } }),
  ],
  ['files alone', '与当前分享操作不一致', (reply) => ({ ...reply, disclosure: undefined })],
  [
    'a list without a digest',
    '与当前分享操作不一致',
    ({ status, ...reply }) => ({
      ...reply,
      status: { ...status, reviewDigest: undefined },
    }),
  ],
  [
    'a list of another sharing',
    '与当前分享操作不一致',
    (reply) => ({
      ...reply,
      disclosure: { ...reply.disclosure, operationId: id(1) },
    }),
  ],
  ['a file of no kind', '文件清单不完整', (reply) => ({ ...reply, fileTree: { entries: [{ relativePath: 'a' }] } })],
])('an answer with %s is refused', async (_name, message, tamper) => {
  const { client, device } = open(3)
  device.tamper = (reply) => tamper(reply) as Reply
  await expect(client.getReview(SAMPLE_WORKSPACE, OPERATION)).rejects.toThrow(message)
})

test('the device serves others before anything is prepared', async () => {
  const { device } = open()
  await ensureHostedResidentEnabled(device)
  // It was connected already, so the status was enough and nothing was configured.
  expect(device.commands).toEqual(['agent_runtime_hosted_status'])
  // State 2 isn't connected. The change doesn't alter that here, so the call has to fail.
  device.residentState = 2
  await expect(ensureHostedResidentEnabled(device)).rejects.toThrow('请检查网络后重试')
})

test('each refusal of the device has its own sentence', () => {
  const messages = ['RUNTIME_CONFLICT', 'BACKPRESSURE', 'DEADLINE_EXCEEDED', 'ELSE'].map((code) =>
    sharingErrorMessage(Object.assign(new Error('internal'), { code })),
  )
  // Three known codes and one unknown code give four different sentences. A thrown undefined gets
  // the same one as the unknown code.
  expect(new Set(messages).size).toBe(4)
  expect(sharingErrorMessage(undefined)).toBe(messages[3])
})

test('what stands in the way of a folder is named', () => {
  const tell = (details: unknown) =>
    sharingErrorMessage(Object.assign(new Error('internal'), { code: 'WORKSPACE_UNAVAILABLE', details }))
  expect(tell({ defect: 'unreadable', path: 'plans/roof.md' })).toBe('sharedProject.sharingFolder_unreadable')
  // Without details the general sentence about the folder remains.
  expect(tell(null)).toBe('sharedProject.sharingFolderGone')
})
