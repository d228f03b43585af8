/*
 * Offers one presentation tool, whose calls are parsed for the permission question and again for
 * the run, then handed by operation name to the author operations. Each run gets a folder tied to
 * its invocation and loses it however the run ends. The answer object links the later steps: a run
 * files its commit under it, and commit, tell and pictures start from that same object. Drafts
 * outlast a call, so the reminder names the open ones by id.
 */
import { rm } from 'node:fs/promises'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { type Tool, told, type ToolSource } from '../../tool-contract/tool.ts'
import { leaveToRead, locate } from '../../tool-contract/workplace.ts'
import { type AuthorAnswer, tellAnswer } from './author-answers.ts'
import { AUTHOR_SCHEMA, DESCRIBE_SCHEMA, readAuthorCall } from './author-arguments.ts'
import { createAuthorOperations } from './author-operations.ts'
import type { AuthorDependencies } from './author-scene.ts'
import { GUIDE_NOTE } from './presentation-guide.ts'
import { picturePlaces } from './slide-pictures.ts'
import { DeckWorkFailure } from '../../presentations/deck-work.ts'

/** How the agent makes presentations: step by step in a draft, which becomes an artifact in the end. */
export function createPresentationTools(dependencies: AuthorDependencies): ToolSource {
  const { journal, contents, drafts } = dependencies
  const operations = createAuthorOperations(dependencies)
  /** What is written down with the success of a call. */
  const commits = new WeakMap<object, () => void>()

  /** Whether the conversation holds the text that tells how presentations are made. */
  function hasGuide({ conversationId }: { conversationId: string }): boolean {
    return journal.kept(conversationId).has(GUIDE_NOTE)
  }

  // isWhole changes only the parameters the model is told. The run parses either form with the
  // same reader and checks for the guide itself.
  function toolFor(canSee: boolean, isWhole: boolean): Tool {
    return {
      key: 'artifact.presentation.author@1',
      name: 'presentation_author',
      description: 'Makes and changes presentations (.pptx). Begin with describe, which tells how.',
      parameters: told(isWhole ? AUTHOR_SCHEMA : DESCRIBE_SCHEMA),

      async leave(args, workplace) {
        const { path: name, operations: edits } = readAuthorCall(args).parameters
        const opened = name === undefined ? [] : [await locate(name, workplace)]
        // Permission covers the named presentation and the slide pictures that lie on disk, so one
        // question settles both.
        return leaveToRead(...opened, ...(await picturePlaces(edits, workplace)))
      },

      async run(args, workplace, call) {
        const { operation, parameters } = readAuthorCall(args)
        // Thrown before the try block, so a refused call neither discards a draft nor touches the
        // folder.
        if (operation !== 'describe' && !hasGuide(call)) throw new ToolFailure('Begin with “describe”: it tells how')
        const folder = drafts.folderFor(call.invocationId)
        try {
          const { answer, commit } = await operations[operation](parameters, { workplace, call, canSee, folder })
          // The key is the object's identity: commit must receive this very answer, since a copy
          // would find no entry and do nothing.
          if (commit) commits.set(answer, commit)
          return answer
        } catch (error) {
          // A new draft has the name of its call.
          drafts.discard(call.invocationId)
          throw error instanceof DeckWorkFailure ? new ToolFailure(error.message) : error
        } finally {
          await rm(folder, { recursive: true, force: true })
        }
      },

      commit: (result) => commits.get(result)?.(),
      tell: (result) => tellAnswer(result as AuthorAnswer),
      pictures: async (result) =>
        Promise.all(
          ((result as AuthorAnswer).sheets ?? []).map(async (id) => ({
            mediaType: 'image/png',
            bytes: await contents.read(contents.byId(id)),
          })),
        ),
    }
  }

  return {
    tools(round) {
      // A narrow round without the guide sees only the describe parameters; once the guide is in
      // the journal, the same round gets the full ones.
      return round.isSubAgent ? [] : [toolFor(round.canSee, !round.isNarrow || hasGuide(round))]
    },

    reminder({ conversationId, isSubAgent, isForMessenger }) {
      const open = isSubAgent || isForMessenger ? [] : drafts.ofConversation(conversationId)
      if (open.length === 0) return null
      const told = open.map(({ id, title, notes }) => `${id} (“${title}”, ${notes.pageIds.length} slides)`)
      return `Drafts of presentations that aren’t published yet, by draft_id: ${told.join(', ')}`
    },
  }
}
