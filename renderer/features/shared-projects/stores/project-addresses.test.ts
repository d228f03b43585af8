/*
 * Holds the page decoder and the reader to their contract. The decoder has to give back a good
 * page unchanged and refuse one with a single flaw, while the reader has to refuse entries and
 * replies that belong to another list or login. Pages are built from numbered entries whose ids
 * ascend with the number.
 */
import { describe, expect, test, vi } from 'vitest'
import { idOf } from '../../../conversation/catalog/catalog.fixture.ts'
import { createProjectAddressReader, decodeProjectAddressPage } from './project-addresses.ts'

const ref = (number: number) => ({ kind: 'local', tenantId: idOf(1), workspaceId: idOf(number), deviceId: idOf(2) })
const entry = (number: number, changes: object = {}) => ({
  ref: ref(number),
  name: `Folder ${number}`,
  selectionId: `folder-${number}`,
  ...changes,
})
const page = (items: object[], nextAfter: string | null = null) => ({ items, nextAfter })
/**
 * The default of 50 is a full page, the one size that may name a next page.
 */
const many = (from: number, count = 50) => Array.from({ length: count }, (_, index) => entry(from + index))

test('reads a page as it was sent', () => {
  // Entries 10 to 59 make 50, so the page may go on, and its `nextAfter` has to be the id of the
  // last one.
  const full = page(many(10), idOf(59))
  expect(decodeProjectAddressPage(full, 'local', idOf(9))).toEqual(full)
  const cloud = { kind: 'cloud', tenantId: idOf(1), workspaceId: idOf(3) }
  // A name of exactly 300 characters is still accepted. In the cloud the selection has to equal
  // the workspace id, here `idOf(3)`.
  const one = page([{ ref: cloud, name: '屋'.repeat(300), selectionId: idOf(3) }])
  expect(decodeProjectAddressPage(one, 'cloud')).toEqual(one)
})

describe('refuses a page', () => {
  const stranger = { ...ref(4), deviceId: idOf(3) }
  // Each row breaks one rule. The page of 49, for instance, names its true last id, 58, and fails
  // for its length alone.
  test.each<[string, unknown, string?]>([
    ['without a list', { nextAfter: null }],
    ['that ends without saying so', { items: [] }],
    ['of more than 50 addresses', page(many(10, 51))],
    ['that is not full, yet goes on', page(many(10, 49), idOf(58))],
    ['that goes on elsewhere', page(many(10), idOf(58))],
    ['with an address twice', page([entry(3), entry(3)])],
    ['that begins where the last one ended', page([entry(3)]), idOf(3)],
    ['of two devices', page([entry(3), entry(4, { ref: stranger })])],
    ['of another kind', page([entry(3, { ref: { ...ref(3), kind: 'cloud' } })])],
    ['with an id of another form', page([entry(3, { ref: { ...ref(3), tenantId: 'mara' } })])],
    ['with a name of two lines', page([entry(3, { name: 'a\nb' })])],
    ['with a name of 301 characters', page([entry(3, { name: '屋'.repeat(301) })])],
    ['without a selection', page([entry(3, { selectionId: '../etc' })])],
  ])('%s', (_, value, after) => {
    expect(() => decodeProjectAddressPage(value, 'local', after)).toThrow('breaks its contract')
  })
})

test('an entry is opened as it was listed, by whoever listed it', async () => {
  let login: string | undefined = 'mara'
  const read = vi.fn(async (_: object): Promise<unknown> => page([entry(3)]))
  const open = vi.fn(async () => 'open')
  const reader = createProjectAddressReader({ kind: 'local', currentLogin: () => login, read, open })
  const [first] = (await reader.list()).items
  expect(await reader.open(first!)).toBe('open')
  expect(read.mock.lastCall).toEqual([{ workspaceId: idOf(3) }, undefined])
  // The copy has equal fields but isn't the object that was listed, and the reader compares by
  // identity.
  await expect(reader.open({ ...first! })).rejects.toThrow('breaks its contract')

  read.mockResolvedValueOnce(page([entry(3, { selectionId: 'other' })]))
  await expect(reader.open(first!)).rejects.toThrow('breaks its contract')
  // The second call takes a higher number before the first reply is looked at, so the first is
  // refused although its page is good.
  const overtaken = reader.list()
  await reader.list()
  await expect(overtaken).rejects.toThrow('项目目录已刷新')
  // The newer list holds a new object under the same key, so the old entry can't be opened any
  // more.
  await expect(reader.open(first!)).rejects.toThrow('breaks its contract')

  // The login ends while the reply is on its way, which the check after the read has to notice.
  read.mockImplementation(async () => {
    login = undefined
    return page([])
  })
  await expect(reader.list()).rejects.toThrow('登录状态已改变')
})
