import path from 'node:path'

/** The device's program. The built one starts in half the time that its sources take; `npm test` names it. */
export const DEVICE_PROGRAM = process.env.QUILLSTEAD_TEST_DEVICE ?? path.join(import.meta.dirname, 'main.ts')
