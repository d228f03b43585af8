/*
 * Builds the controller that lets an agent use a browser on top of a test host's views and pages.
 * Sessions are neither stored nor announced, and there is no main window to turn to.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createBrowserUseController } from '../../platform/native-device-host/browser-use/browser-use-controller.ts'
import {
  normalizeComputerUseRect,
  normalizeComputerUseUrl,
} from '../../platform/native-device-host/browser-use/geometry.ts'
import type { TestHost } from './test-host.ts'

/** The browser that users and agents share, without anything that lasts. */
export function createTestBrowser(host: TestHost) {
  return createBrowserUseController({
    views: host.views,
    pageById: host.windows.pageById,
    sessionStore: { initialize: async () => {}, list: async () => [], save: async () => {}, remove: async () => {} },
    defaultBrowserSessionId: 'default',
    sessionUpdatedEvent: 'updated',
    getMainWindow: () => null,
    emitToRenderer: () => {},
    normalizeRect: normalizeComputerUseRect,
    normalizeUrl: normalizeComputerUseUrl,
    // Each picture overwrites the one before under the same name. The file lies in the host's
    // folder and goes with it on `close`.
    async keepPicture(jpeg) {
      const path = join(host.userDataPath, 'seen.jpg')
      await writeFile(path, jpeg)
      return { url: 'picture:seen', path }
    },
    now: () => new Date().toISOString(),
  })
}
