import { flushPromises, mount, shallowMount } from '@vue/test-utils'
import type { LocalOpenMethod, WorkspaceRecord } from '@quillstead/types/workspace-files'
import { createPinia } from 'pinia'
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick, type SetupContext } from 'vue'
import { type ArtifactReadResult, NO_ARTIFACT_CAPABILITIES } from '../model/artifact-repository.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import QuillsteadArtifactOpenWithMenu from '../controls/QuillsteadArtifactOpenWithMenu.vue'
import QuillsteadArtifactSourceEditor from '../editors/QuillsteadArtifactSourceEditor.vue'
import ArtifactDocument from './ArtifactDocument.vue'
import { type FileDraft, useDraftStore } from './draft-store.ts'
import QuillsteadArtifactPreview from './QuillsteadArtifactPreview.vue'

const artifactOf = (id: string) => ({ id, title: id, path: id, workspaceId: 'w', mimeType: '' }) as PreviewArtifact
const workspace = { id: 'w', path: '/' } as WorkspaceRecord

test('what the host has read already is only taken for the first file', async () => {
  const initialRead = { textContent: 'of the first file' } as ArtifactReadResult
  const preview = shallowMount(QuillsteadArtifactPreview, {
    props: { artifact: artifactOf('a.txt'), workspace, repository: {}, initialRead },
    global: { plugins: [createPinia()] },
  })
  onTestFinished(() => preview.unmount())
  const propsOfCurrent = () => preview.findAllComponents(ArtifactDocument).at(-1)?.props() as object
  expect(propsOfCurrent()).toMatchObject({ artifact: { id: 'a.txt' }, initialRead })
  await preview.setProps({ artifact: artifactOf('b.txt') } as object)
  expect(propsOfCurrent()).toMatchObject({ artifact: { id: 'b.txt' }, initialRead: undefined })
})

test.each([
  ['backup.zip', true, 0],
  ['backup.zip', false, 1],
  ['notes.txt', true, 1],
])('%s, which other programs can open: %s, is read %i times', async (name, canOpenWith, times) => {
  const read = vi.fn(async () => ({ textContent: '', isBinary: false }) as ArtifactReadResult)
  const repository = { read, getCapabilities: () => ({ ...NO_ARTIFACT_CAPABILITIES, canOpenWith }) }
  const shown = { draftKey: name, mode: 'rendered', allowActiveContent: true, showStatus: true } as const
  const document = shallowMount(ArtifactDocument, {
    props: { ...shown, artifact: artifactOf(name), workspace, repository },
    global: { plugins: [createPinia()] },
  })
  onTestFinished(() => document.unmount())
  await flushPromises()
  expect(read).toHaveBeenCalledTimes(times)
})

test('a long text shows its beginning, as far as the wanted line, and goes on when somebody gets near its end', async () => {
  const read = vi.fn()
  const given: string[] = []
  const repository = {
    read,
    async *readTextParts() {
      for (const part of ['one\ntw', 'o\nthree\n', 'four\n', 'five']) {
        given.push(part)
        yield part
      }
    },
  }
  const shown = { draftKey: 'a', mode: 'rendered', allowActiveContent: true, showStatus: true } as const
  const artifact = { ...artifactOf('server.log'), size: 60_000_000 }
  const document = mount(ArtifactDocument, {
    props: { ...shown, artifact, workspace, repository, startAt: { line: 3 } },
    global: { plugins: [createPinia()], stubs: { QuillsteadArtifactSourceEditor: true } },
  })
  onTestFinished(() => document.unmount())
  const editor = () => document.findComponent(QuillsteadArtifactSourceEditor)
  await vi.waitFor(() => expect(editor().props()).toMatchObject({ modelValue: 'one\ntwo\nthree\n', editable: false }))
  await editor().trigger('scroll')
  await flushPromises()
  expect(editor().props('modelValue')).toBe('one\ntwo\nthree\nfour\n')
  expect(given).toHaveLength(3)
  expect(read).not.toHaveBeenCalled()
})

test('a file whose folder was moved says so in words, hands out what nobody has saved, and is back with it', async () => {
  const read = vi.fn(async () => ({ textContent: 'old', isBinary: false }) as ArtifactReadResult)
  read.mockRejectedValueOnce(new Error("ENOENT: no such file or directory, realpath '/home/ann/House'"))
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const pinia = createPinia()
  useDraftStore(pinia).set('a', { text: 'old and new', baseText: 'old' } as FileDraft)
  const shown = { draftKey: 'a', mode: 'rendered', allowActiveContent: true, showStatus: true } as const
  const document = mount(ArtifactDocument, {
    props: { ...shown, artifact: artifactOf('notes.txt'), workspace, repository: { read } },
    global: { plugins: [pinia], stubs: { QuillsteadArtifactSourceEditor: true } },
  })
  onTestFinished(() => document.unmount())
  await vi.waitFor(() => expect(document.findAll('button')).toHaveLength(2))
  expect(document.text()).toContain('文件夹已不存在。')
  await document.findAll('button')[0]!.trigger('click')
  expect(copied).toHaveBeenCalledWith('old and new')
  await document.findAll('button')[1]!.trigger('click')
  const editor = () => document.findComponent(QuillsteadArtifactSourceEditor)
  await vi.waitFor(() => expect(editor().props('modelValue')).toBe('old and new'))
})

test('another application gets the file with the last words', async () => {
  const done: string[] = []
  const repository = {
    getCapabilities: () => ({ ...NO_ARTIFACT_CAPABILITIES, canOpenWith: true }),
    openWithMethod: async () => void done.push('open'),
  }
  const save = async () => {
    await nextTick()
    done.push('save')
  }
  const preview = shallowMount(QuillsteadArtifactPreview, {
    props: { artifact: artifactOf('a.txt'), workspace, repository },
    global: {
      plugins: [createPinia()],
      stubs: { ArtifactDocument: { setup: (_: object, { expose }: SetupContext) => (expose({ save }), () => null) } },
    },
  })
  onTestFinished(() => preview.unmount())
  preview.findComponent(QuillsteadArtifactOpenWithMenu).vm.$emit('open', { id: 'default' } as LocalOpenMethod)
  await flushPromises()
  expect(done).toEqual(['save', 'open'])
})
