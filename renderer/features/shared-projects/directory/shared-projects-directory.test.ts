/*
 * Mounts the directory with three projects in which something was left: one the service lists as
 * it is, one it lists as revoked and one it doesn't list. Clicking each enabled card shows which
 * event leads into which project.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { sampleDrafts } from '../drafts/project-drafts.fixture.ts'
import { projectEntry } from '../project-entry.fixture.ts'
import SharedProjectsDirectory from './SharedProjectsDirectory.vue'

test('what is left in a project can be reached once its sharing has ended, whether the service lists it or not', async () => {
  const [open, ended, unlisted] = [1, 2, 3].map((number) => projectEntry(number))
  const left = [open!, ended!, unlisted!].map(({ id, name }) => ({ accountId: '', projectId: id, name, ownerName: '' }))
  const page = mount(SharedProjectsDirectory, {
    props: {
      metadata: { projects: async () => ({ items: [open!, { ...ended!, status: 'revoked' }] }) },
      prepareConnection: async () => {},
      loginIdentity: 'ann',
      drafts: sampleDrafts(undefined, left),
      error: '',
      failedId: '',
      authenticationRequired: false,
      openingId: '',
      tab: 'shared',
    },
  })
  await vi.waitFor(() => expect(page.findAll('.project-card')).toHaveLength(4))
  for (const way of page.findAll('.project-card__open:not([disabled])')) await way.trigger('click')
  // The shared project is emitted as its whole entry, the other two by id alone, since they open
  // through what was left there.
  expect(page.emitted('open')).toEqual([[open]])
  expect(page.emitted('openLeft')).toEqual([[ended!.id], [unlisted!.id]])
  page.unmount()
})
