import type { HostedProjectCodec } from '@quillstead/project-codec/codec'

export type { HostedProjectCodec }

/** The page's one loader: however many ask, the codec is loaded once. */
export const loadHostedProjectCodec = createCodecLoader((address) => import(/* @vite-ignore */ address))

/** After a failure the next call tries again. */
export function createCodecLoader(
  load: (address: string) => Promise<{ default(): Promise<HostedProjectCodec> }>,
): () => Promise<HostedProjectCodec> {
  let loading: Promise<HostedProjectCodec> | undefined

  async function loadNow(): Promise<HostedProjectCodec> {
    const { default: initialise } = await load(new URL('/runtime/hosted/hosted_project.js', location.origin).href)
    return initialise()
  }

  return () => {
    loading ??= loadNow().catch((error: unknown) => {
      loading = undefined
      throw error
    })
    return loading
  }
}
