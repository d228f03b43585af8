/*
 * Joins a script and the record of its playing into one document: a request, an answer, the tool
 * events and the resulting files. What the model says and thinks comes from the script. Results
 * and pictures come from the played steps, and written files are read from the workspace, which
 * must therefore still exist. Times are made up from `now` and the number of steps.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { CaseScript } from './case.ts'
import type { PlayedCase, PlayedStep } from './play-case.ts'

/** The case as the cloud service publishes it. */
export async function caseDocument(script: CaseScript, played: PlayedCase, now: Date): Promise<object> {
  const { id, title, tags, cover, request, folder } = script
  const turn = { turn_id: 'turn', run_id: 'run' }
  const at = (seconds: number) => new Date(now.getTime() + 1000 * seconds).toISOString()
  // Plain strings in a turn are what the model says. Tool calls aren't collected here, since their
  // arguments and results come from the played steps.
  const said = script.turns.flat().flatMap((step) => (typeof step === 'string' ? [step] : []))
  const thoughts = script.turns
    .flat()
    .flatMap((step) => (typeof step === 'object' && step.do === 'think' ? [step.text] : []))
  const pictures = slidesOf(played.steps)
  // Steps are stamped 6, 10, 14 and so on, in seconds after `now`. With three steps the last is at
  // 14 and the answer at 22, so the answer stays behind every step.
  const end = 4 * played.steps.length + 10
  return {
    id,
    title,
    tags,
    cover: { url: 'slide' in cover ? dataOf('image/png', pictures[cover.slide]!) : drawingData(cover.drawing) },
    created_at: at(0),
    updated_at: at(0),
    workspace_snapshot: { id: 'folder', name: folder, kind: 'local' },
    messages: [
      { message_id: 'request', role: 'user', text: request, timestamp: at(0), metadata: { turn_id: 'turn' } },
      {
        message_id: 'answer',
        role: 'assistant',
        reasoning: thoughts.join('\n\n'),
        text: said.join('\n\n'),
        timestamp: at(end),
        metadata: turn,
      },
    ],
    tool_events: played.steps.map((step, index) => ({
      seq: index + 1,
      type: 'tool.complete',
      payload: {
        tool_call_id: `step-${index + 1}`,
        name: step.tool,
        arguments: step.arguments,
        result: step.result,
        timestamp: at(4 * index + 6),
        ...turn,
      },
    })),
    assets: await Promise.all(
      played.steps.flatMap((step) => {
        if (step.arguments['operation'] === 'publish') return [slidesAsset(step, played.steps, pictures)]
        const name = step.arguments['path']
        return step.tool.startsWith(WRITES) ? [fileAsset(String(name), played.workspace)] : []
      }),
    ),
  }
}

const WRITES = 'device.workspace.file.write@'
const ORIGIN = { message_id: 'answer', turn_id: 'turn' }

function slidesOf(steps: readonly PlayedStep[]): Buffer[] {
  // Empty when no step has pictures, which is fine as long as the cover is a drawing.
  return steps.find(({ pictures }) => pictures.length > 0)?.pictures ?? []
}

async function slidesAsset(published: PlayedStep, steps: readonly PlayedStep[], pictures: Buffer[]): Promise<object> {
  const { title } = published.result['artifact'] as { title: string }
  // The page titles stand in the result of the step that made the pictures, not in that of the
  // publishing step. Page and picture are paired by their index.
  const { value } = steps.find((step) => step.pictures.length > 0)!.result as { value: { pages: { title: string }[] } }
  const slides = value.pages.map((page, index) => ({
    title: page.title,
    picture: dataOf('image/png', pictures[index]!),
  }))
  return {
    id: 'slides',
    name: `${title}.pptx`,
    mime_type: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
    metadata_json: { slides, origin: ORIGIN },
  }
}

async function fileAsset(name: string, workspace: string): Promise<object> {
  const bytes = await readFile(path.join(workspace, name))
  const common = { id: 'file', name, size_bytes: bytes.length }
  // Whatever isn't HTML is described as a workbook.
  return name.endsWith('.html')
    ? { ...common, mime_type: 'text/html', metadata_json: { content_preview: bytes.toString(), origin: ORIGIN } }
    : { ...common, mime_type: WORKBOOK, preview: dataOf(WORKBOOK, bytes), metadata_json: { origin: ORIGIN } }
}

const WORKBOOK = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

function dataOf(type: string, bytes: Buffer): string {
  return `data:${type};base64,${bytes.toString('base64')}`
}

function drawingData(drawing: string): string {
  // Without the encoding, the `#` of a colour would begin the fragment of the address and cut the
  // drawing off.
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
