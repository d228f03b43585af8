import type { FileEntry } from '@quillstead/types/file-reference'
import { outputFile, projectFile } from '../../../renderer/workspace-files/file-port.fixture.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** The files of a renovation, and any number of photos beside them. */
export function sampleFiles(isChinese: boolean, photoCount: number): FileEntry[] {
  const name = (english: string, chinese: string) => (isChinese ? chinese : english)
  const at = (age: number) => ({ modified_at_ms: Date.now() - age })
  const quotes = name('Quotes', '报价')
  const files: [path: string, age: number][] = [
    [`${quotes}/`, 2 * DAY],
    [`${quotes}/Nordlund.pdf`, 2 * DAY],
    [`${quotes}/Hale & Sons.pdf`, 3 * DAY],
    [`${quotes}/Brandt.pdf`, 9 * DAY],
    [`${quotes}/${name('Older', '旧报价')}/`, 400 * DAY],
    [`${quotes}/${name('Older', '旧报价')}/Vogel.docx`, 400 * DAY],
    [`${name('Empty folder', '空文件夹')}/`, 5 * MINUTE],
    [name('Roof quotes compared.xlsx', '屋顶报价对比.xlsx'), 3 * MINUTE],
    [
      name(
        'Letter to the building authority about the chimney.docx',
        '致建筑管理局关于烟囱翻修许可申请的第二稿信函.docx',
      ),
      3 * 60 * MINUTE,
    ],
    ['notes.md', 30_000],
    ['site-plan.svg', 40 * DAY],
    ['budget.ts', 400 * DAY],
  ]
  return [
    outputFile(name('Roof quotes compared.xlsx', '屋顶报价对比.xlsx'), at(3 * MINUTE)),
    outputFile(name('Spring plan.pptx', '春季计划.pptx'), at(DAY + MINUTE)),
    outputFile(name('Old draft.docx', '旧草稿.docx'), { ...at(90 * DAY), availability: 'unavailable' }),
    ...files.map(([path, age]) => projectFile(path, at(age))),
    ...Array.from({ length: photoCount }, (_, index) =>
      projectFile(`photo-${String(index + 1).padStart(5, '0')}.jpg`, at(index * 7 * MINUTE)),
    ),
  ]
}
