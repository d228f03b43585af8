import type { MessageKey } from '../../shell/text/translate.ts'
import { translate } from '../../shell/text/translate.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'

/** Text without a byte order mark. Invalid bytes throw. */
export function decodeText(bytes: Uint8Array): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}

/** A JSON document of the runtime. Its name is what the user hears of when it can't be read. */
export function parseDocument(bytes: Uint8Array, name: DocumentName): unknown {
  try {
    return JSON.parse(decodeText(bytes)) as unknown
  } catch (cause) {
    const document = translate(`desktop.shared.artifacts.document.${name}`, undefined, CHINESE[name])
    throw new ArtifactFailure('notJson', { document, cause })
  }
}

export type DocumentName = NameBelow<'desktop.shared.artifacts.document', MessageKey>
type NameBelow<Group extends string, Key> = Key extends `${Group}.${infer Name}` ? Name : never

const CHINESE: Record<DocumentName, string> = {
  note: '笔记产出物文档',
  image: '图片产出物文档',
  video: '视频产出物文档',
  media: '媒体文件',
  presentationFile: 'PPT 文件清单',
  presentation: 'PPT 产出物清单',
  slidespec: 'SlideSpec',
  quality: 'PPT 质量报告',
}

/** The digits of a byte length as a number, or the largest one that is exact. */
export function sizeOfContent({ byte_length }: { byte_length: string }): number {
  return Math.min(Number(byte_length), Number.MAX_SAFE_INTEGER)
}
