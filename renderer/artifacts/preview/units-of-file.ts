import type { TextUnits } from '../../shell/text/text-units.ts'
import { detectDelimiter } from '../formats/delimited-text.ts'
import { extensionOfArtifact } from '../model/artifact-paths.ts'
import { chooseEditor } from '../model/editor-choice.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'

/** What is changed as a whole in a text of this kind. */
export function unitsOfFile(artifact: PreviewArtifact, text: string): TextUnits {
  const extension = extensionOfArtifact(artifact)
  const kind = chooseEditor({ extension, mimeType: artifact.mimeType })?.kind
  if (kind === 'delimited-table') return { cellsBetween: detectDelimiter(text, extension === 'tsv' ? '\t' : ',') }
  return kind === undefined || kind === 'markdown' || kind === 'plain-text' ? 'words' : 'lines'
}
