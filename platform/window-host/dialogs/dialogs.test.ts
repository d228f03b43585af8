import { createMemoryHost } from '@quillstead/memory-host/memory-host'
import { expect, test } from 'vitest'
import type { RunProgram } from '../services/child-processes.ts'
import { createNativeDialogs } from '../services/native-dialogs.ts'
import type { Window } from '../windows/window.ts'
import { createDialogs } from './dialogs.ts'

/** A dialog that the user leaves open. */
const openDialog: RunProgram = (_file, _args, { signal } = {}) =>
  new Promise((_, reject) => signal?.addEventListener('abort', () => reject(new Error('stopped'))))

test('a dialog that nobody owns ends with the window in front', async () => {
  const window = createMemoryHost().windows.create({
    width: 1,
    height: 1,
    title: '',
    backgroundColor: '',
    pageScript: '',
    spellcheck: false,
    backgroundThrottling: false,
  })
  const log = expect.unreachable
  const dialogs = createDialogs({
    native: createNativeDialogs({
      run: openDialog,
      hasDisplay: true,
      askInWindow: async () => [],
      name: () => '',
      activeWindow: async () => null,
      log,
    }),
    windowFor: () => window as unknown as Window,
    hasDisplay: true,
    writeClipboardText: async () => {},
    log,
  })
  const answers = Promise.all([dialogs.save(null, {}), dialogs.open(null, { folders: true })])
  window.close()
  expect(await answers).toEqual([null, []])
})
