import type { ComposerAttachment } from '../../../renderer/agent-runtime/open-conversation/composer-attachments.ts'
import type { SkillOption } from '../../../renderer/conversation/workbench/definitions/composer-selections.ts'
import { scriptedCatalog } from '../../../renderer/model-connections/scripted-models.fixture.ts'
import { sampleRows } from '../../model-connections/page/samples.ts'

export const catalog = scriptedCatalog({ cloud: [], rows: sampleRows() })

export const skills: SkillOption[] = [
  {
    id: 'presentations',
    label: 'Presentations',
    description: 'Create and edit native, editable PowerPoint or PPTX decks',
    kind: 'skill',
    iconKind: 'presentation',
    aliases: ['ppt'],
    selected: false,
  },
  { id: 'notes', label: 'Note authoring', description: 'Create notes from sources', kind: 'skill', selected: false },
  { id: 'ledger', label: 'Ledger', description: 'Reads the books of the studio', kind: 'plugin', selected: false },
]

const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="96" height="96"><rect width="96" height="96" fill="#2d5196"/>
<path d="M12 70c18 0 22-34 40-34s20 20 32 10" fill="none" stroke="#a4e3cb" stroke-width="6"/></svg>`

export const files: ComposerAttachment[] = [
  file('Quote Nordlund.pdf', 'application/pdf', 219_136),
  {
    ...file('Drawing 1931.svg', 'image/svg+xml', 20_480),
    previewUrl: `data:image/svg+xml,${encodeURIComponent(drawing)}`,
  },
]

export function file(name: string, mediaType: string, size: number): ComposerAttachment {
  return { id: name, name, mediaType, size, status: 'ready' }
}
