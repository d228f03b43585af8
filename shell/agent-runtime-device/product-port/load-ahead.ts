import { setImmediate as nextTurn } from 'node:timers/promises'

/**
 * Loads the code for conversations before the first of them has to wait for it: the schemas of the protocol alone take
 * the shell a noticeable while. It goes in pieces, and whatever came meanwhile is answered between them.
 */
export async function loadProductCode(): Promise<void> {
  for (const load of PIECES) {
    await load()
    await nextTurn()
  }
}

const PIECES: readonly (() => Promise<unknown>)[] = [
  () => import('@quillstead/native-device-host/runtime/socket-transport'),
  () => import('@quillstead/native-device-host/runtime/rpc-client'),
  () => import('@quillstead/agent-runtime-product-client/shell'),
  () => import('./catalog-reads.ts'),
  () => import('./reads.ts'),
  () => import('./streams.ts'),
]
