import { initWasm } from '@resvg/resvg-wasm'

/** Brings the drawing library to life, which allows that once in a thread. Whoever comes later finds it ready. */
export async function openResvg(code: Parameters<typeof initWasm>[0]): Promise<void> {
  try {
    await initWasm(code)
  } catch (error) {
    if (!(error instanceof Error && error.message.startsWith('Already initialized'))) throw error
  }
}
