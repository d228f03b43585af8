/*
 * Offers the agent a tool that has a chosen model make a picture, and puts it where the
 * conversation keeps its files. `leave` asks before money is spent, `run` has the picture made and
 * stored, and `commit` records it. For a maker that costs money, a note in the journal spans `run`
 * and `commit`: its key is `PAID` with the id of the call, its value the run. A later call finds
 * such a note and can tell that a picture may have been paid for and lost.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { extensionForMediaType } from '@quillstead/artifact-contract/media-types'
import type { ModelAddress } from '@quillstead/agent-protocol/runtime'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { Type } from '@sinclair/typebox'
import type { ArtifactStore } from '../../artifacts/artifact-store.ts'
import type { ContentStore } from '../../content/content-store.ts'
import { readKeptPicture } from '../../files/kept-picture.ts'
import type { KeptTexts } from '../../files/kept-texts.ts'
import type { OwnFiles } from '../../files/own-files.ts'
import type { Ledger } from '../../ledger/ledger.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import type { PictureCalls } from '../../loop/picture-calls.ts'
import { isLocal } from '../../loop/providers/access.ts'
import type { Leave } from '../../tool-contract/leave.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type Tool, type ToolSource } from '../../tool-contract/tool.ts'
import { pictureTypeOf } from '../files/picture-file.ts'
import { placeInConversation, placeInFolder } from './picture-place.ts'

export interface PictureToolDependencies {
  ledger: Ledger
  journal: RunJournal
  contents: ContentStore
  artifacts: ArtifactStore
  ownFiles: OwnFiles
  texts: Pick<KeptTexts, 'picture'>
  pictures: PictureCalls
}

/** Has a model of the user's make pictures. */
export function createPictureTools(dependencies: PictureToolDependencies): ToolSource {
  const { ledger, journal, contents, artifacts, ownFiles, texts, pictures } = dependencies

  /** Nobody knows whether the user has paid for a picture that was being made when the device was killed. */
  function requireNoLostPicture(conversationId: string): void {
    // An empty run id marks a note that is settled already. Any other note with the prefix leads
    // by its key to the call, and by its value to the run in which that call is looked up.
    for (const [note, runId] of journal.kept(conversationId)) {
      if (!note.startsWith(PAID) || runId === '') continue
      const call = journal.read(runId).toolCalls.find(({ invocationId }) => note === PAID + invocationId)
      // The picture of a call that still runs may yet be lost, so its note has to stay.
      if (call?.status === 'running') continue
      // It is said once: the next call is one that the user knows of.
      journal.keep(conversationId, note, '')
      // Calls that have ended otherwise, or aren't found in their run, just have their note
      // cleared. With two lost pictures this throws at the first, and the second is told of at the
      // next attempt.
      if (call?.status === 'result_unknown') throw new ToolFailure(LOST_PICTURE)
    }
  }

  function toolFor(maker: ModelAddress, conversationId: string): Tool {
    // Settled once for the tool, so that `leave`, `run` and `commit` agree on whether notes are
    // needed.
    const isFree = isLocal(maker.provider!.baseUrl)
    return defineTool({
      key: 'artifact.image.create@1',
      name: 'image_generation_tool',
      description: 'Makes a picture from a description, and shows it to the user. Documents can show it by its path.',
      parameters: Type.Object({
        prompt: Type.String({ minLength: 1, description: 'All that the picture shall show, and its style' }),
        name: Type.String({ minLength: 1, description: 'Such as plan.png' }),
      }),

      leave({ prompt }) {
        if (isFree) return null
        requireNoLostPicture(conversationId)
        return leaveToPay(maker, prompt)
      },

      async run({ prompt, name }, workplace, { invocationId, runId, signal }) {
        // The place is settled before the model is asked: if this fails, nothing has been paid for
        // and no note is left behind.
        const place = workplace.folder
          ? await placeInFolder(name, workplace)
          : placeInConversation(name, conversationId, ownFiles)
        // Has to come before the request, since the note is what remains if the device stops
        // during it. When a later step throws, the note stays until `requireNoLostPicture` sees
        // how the call has ended.
        if (!isFree) journal.keep(conversationId, PAID + invocationId, runId)
        const bytes = Buffer.from(await pictures.make(maker, prompt, signal))
        // The type is read from the bytes, and `put` gets the extension that belongs to it,
        // whatever ending the model has put into `name`.
        const mediaType = pictureTypeOf(bytes)
        if (mediaType === null) throw new ToolFailure('What the model has answered is no picture')
        const { contentId } = await contents.receive(bytes, mediaType)
        const file = await place.put(bytes, extensionForMediaType(mediaType))
        return {
          artifact_id: invocationId,
          title: path.posix.basename(file),
          path: file,
          status: 'ready',
          content_id: contentId!.value,
        }
      },

      tell: ({ path: file }) => `The picture is there, and the user sees it: ${file}`,
      pictures: ({ content_id }) => readKeptPicture(contents, texts, content_id),

      commit({ title, path: file, content_id }, call) {
        const content = contents.byId(content_id)
        if (!isFree) journal.keep(conversationId, PAID + call.invocationId, '')
        // Without a workspace the picture becomes one of the conversation's own files, with an id
        // of its own. With one it becomes an artifact that keeps its path.
        if (ledger.conversation(conversationId)!.workspace === null) {
          ownFiles.create(call, { id: randomUUID(), name: title, content })
        } else {
          artifacts.create(call, { kind: ArtifactKind.IMAGE, title, path: file, content })
        }
      },
    })
  }

  return {
    tools({ conversationId, folder, pictureMaker }) {
      // The folder of a conversation may be gone for now only.
      const hasPlace = folder !== null || ledger.conversation(conversationId)!.workspace === null
      // A conversation that has a workspace but no folder just now gets no tool, nor does one for
      // which no maker is found. One without a workspace needs no folder.
      const maker = hasPlace && pictures.choose(pictureMaker)
      return maker ? [toolFor(maker, conversationId)] : []
    },
  }
}

/** Notes of the conversation: by its call, the run in which a picture is being paid for. */
const PAID = 'paid-picture:'

const LOST_PICTURE =
  'The device was stopped while it had the last picture made, which may have cost money all the same. Ask the user ' +
  'before you have it made again.'

/** One lasting "yes" counts for all pictures of the same model. */
function leaveToPay({ modelId, provider }: ModelAddress, prompt: string): Leave {
  const paidTo = `${modelId} (${URL.parse(provider!.baseUrl)?.host})`
  // Model `m` at host `h` gives `pay:m (h)`. This name is both needed and given by a lasting
  // "yes", so the same model at another host is asked about anew.
  const name = `pay:${paidTo}`
  return {
    reach: 'paid',
    title: 'Pay for this picture?',
    question: 'makePicture',
    description: prompt,
    effect: `Costs money, which ${paidTo} gets`,
    paidTo,
    lasting: { needs: [[name]], gives: [name], told: { for: 'pictures', names: [paidTo] } },
  }
}
