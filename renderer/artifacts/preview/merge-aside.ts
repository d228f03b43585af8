import { getLogger } from '../../shell/diagnostics/logger.ts'
import { type MergedText, mergeTexts } from '../../shell/text/merge-texts.ts'

/** Long texts take their time, in which the user goes on writing. */
export async function mergeAside(...texts: Parameters<typeof mergeTexts>): Promise<MergedText> {
  const [base, mine, theirs] = texts
  if (mine === base || theirs === base || base.length + mine.length + theirs.length < MIN_LONG)
    return mergeTexts(...texts)
  const worker = new Worker(new URL('./merge.worker.ts', import.meta.url), { type: 'module' })
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<MergedText>) => resolve(data)
      worker.onerror = reject
      worker.postMessage(texts)
    })
  } catch (error) {
    getLogger('FileMerging').error('Texts are merged on the page', error)
    return mergeTexts(...texts)
  } finally {
    worker.terminate()
  }
}

const MIN_LONG = 60_000
