import { describe, expect, it } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createSharedProjectWindows } from './shared-project-windows.ts'

function createRoom() {
  const host = createMemoryHost()
  const window = host.windows.create({
    width: 800,
    height: 600,
    title: '',
    backgroundColor: 'white',
    pageScript: '',
    spellcheck: false,
    backgroundThrottling: false,
  })
  return { host, window, id: window.page.id, owners: createSharedProjectWindows(host) }
}

describe('an export of a shared project', () => {
  it.each([
    ['plan.tar', 'plan.tar'],
    ['../../.ssh/authorized_keys', 'authorized_keys'],
    ['C:\\Windows\\win.ini', 'win.ini'],
    ['..', ''],
  ])('offers %j as %j, since another member may have named it', async (name, offered) => {
    const { host, id, owners } = createRoom()
    host.answers.save = (_owner, options) => `${options.defaultPath}|${options.filters?.length}`
    expect(await owners.pickSharedExportDestination(id, name, 'archive')).toBe(`${offered}|1`)
    expect(await owners.pickSharedExportDestination(id, name, 'content')).toBe(`${offered}|0`)
  })
})

it('serves only pages that are there', async () => {
  const { host, window, id, owners } = createRoom()
  await owners.revealSharedEditorDirectory(id, '/edit')
  expect(owners.sendToRenderer(id, 'records', [1])).toBe(true)
  expect(window.page.sent).toEqual([{ channel: 'quillstead:event:records', payload: [1] }])

  const unavailable = { code: 'HOSTED_EDITOR_UNAVAILABLE' }
  host.answers.openPath = () => 'no program'
  await expect(owners.revealSharedEditorDirectory(id, '/edit')).rejects.toMatchObject(unavailable)
  window.close()
  host.answers.openPath = () => ''
  await expect(owners.revealSharedEditorDirectory(id, '/edit')).rejects.toMatchObject(unavailable)
  expect(await owners.pickSharedExportDestination(id, 'a', 'archive')).toBeNull()
  expect(owners.sendToRenderer(id, 'records', [1])).toBe(false)
})
