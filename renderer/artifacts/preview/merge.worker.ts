import { mergeTexts } from '../../shell/text/merge-texts.ts'

self.onmessage = ({ data }: MessageEvent<Parameters<typeof mergeTexts>>) => self.postMessage(mergeTexts(...data))
