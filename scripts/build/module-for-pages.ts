import { rolldown } from 'rolldown'

/** Makes one file of sources that pages load by themselves. */
export async function bundleModuleForPages(input: string): Promise<Uint8Array> {
  const bundle = await rolldown({ input, platform: 'browser', logLevel: 'warn' })
  try {
    const { output } = await bundle.generate({ format: 'esm', minify: true, codeSplitting: false })
    return Buffer.from(output[0].code)
  } finally {
    await bundle.close()
  }
}
