/*
 * Applies a list of slide edits to a draft and turns the outcome into an answer for the model and
 * a next state for the draft. The edited deck goes to the file of the next draft state, and
 * drawings go to the folder of the call. Refusals, findings and pictures then flow into the
 * answer, while older notes are carried forward. The new state is kept only when the caller runs
 * the returned commit.
 */
import { readFile } from 'node:fs/promises'
import { referenceTo } from '../../artifacts/published-deck.ts'
import type { ContentStore } from '../../content/content-store.ts'
import type { ChangedDeck, DrawnSlide, SlideEdit } from '../../presentations/deck-work.ts'
import type { Draft, DraftNotes } from '../../presentations/drafts.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { answerTo, type AuthorAnswer, diagnosticOf, draftIn } from './author-answers.ts'
import type { Operation } from './author-arguments.ts'
import type { AuthorDependencies, AuthorOutcome, AuthorScene } from './author-scene.ts'
import { templateOf } from './chosen-template.ts'
import { findPictures } from './slide-pictures.ts'

export const MEND = 'Put this right by edit, then publish.'
export const GO_ON = 'Go on by edit, or publish it. Slides are called by their numbers.'

/** Changes the draft in another file, which counts once the call has succeeded. */
export async function changeDraft(
  operation: Operation,
  draft: Draft,
  edits: readonly SlideEdit[],
  scene: AuthorScene,
  from: { file: string; isNew?: boolean },
  dependencies: AuthorDependencies,
): Promise<AuthorOutcome> {
  const { call, folder } = scene
  const { contents, drafts, templates, workOnDeck } = dependencies
  const next = await drafts.nextOf(draft)
  const changed = await workOnDeck(
    {
      work: 'change',
      ...from,
      ...templateOf(draft, templates),
      pictures: await findPictures(edits, dependencies, scene),
      edits,
      output: drafts.fileOf(next),
      drawings: folder,
    },
    call.signal,
  )
  // `edit` is a position in `edits` counted from 0, while nameOf counts from 1: a refusal with
  // `edit` 2 is told as number 3.
  const refused = changed.refused.map(({ edit, message }) => `${nameOf(edits[edit]!, edit)}: ${message}`)
  // With some edits refused there is still a draft to go on with; with all refused the call fails
  // and no commit is returned. The length check lets an empty list through, where 0 refusals would
  // equal 0 edits.
  if (edits.length > 0 && refused.length === edits.length) throw new ToolFailure(refused.join('\n'))
  const result = { ...draft, ...next, notes: notesAfter(draft, changed, refused) }
  // What this call brought up decides between MEND and GO_ON; findings left from earlier calls
  // stay in the notes.
  const diagnostics = [...refused.map((message) => ({ message })), ...changed.findings.map(diagnosticOf)]
  return {
    answer: answerTo(operation, {
      ...draftIn(result),
      value: { title: draft.title, pages: changed.pages.map(({ title = '' }) => ({ title })) },
      ...(diagnostics.length > 0 && { diagnostics }),
      ...(await previewsOf(changed.drawn, contents)),
      next: diagnostics.length > 0 ? MEND : GO_ON,
    }),
    commit: () => drafts.keep(result),
  }
}

/** Pictures of slides for people, who look at them later too. */
export async function previewsOf(
  drawn: readonly DrawnSlide[],
  contents: ContentStore,
): Promise<Pick<AuthorAnswer, 'previews'>> {
  const previews = drawn.map(async ({ id, file }) => {
    return { page_id: id, image: referenceTo(await contents.receive(await readFile(file), 'image/png')) }
  })
  // Without drawings the key is left out, so spreading the result adds no `previews`. Otherwise
  // Promise.all keeps the order of `drawn`, whichever picture is stored first.
  return drawn.length === 0 ? {} : { previews: await Promise.all(previews) }
}

function notesAfter({ notes }: Draft, { pages, changed, findings }: ChangedDeck, missing: string[]): DraftNotes {
  const pageIds = pages.map(({ id }) => id)
  // A finding lasts while its slide exists and is untouched. With findings on slides 1 and 2 and
  // an edit to 2, that of slide 1 stays and slide 2 has just what the new check found.
  const left = notes.findings.filter(({ page_id: id }) => pageIds.includes(id) && !changed.includes(id))
  // `changed` adds up over the calls, in slide order and without slides that are gone; `missing`
  // is replaced by the refusals of this call.
  return {
    ...notes,
    pageIds,
    changed: pageIds.filter((id) => changed.includes(id) || notes.changed.includes(id)),
    findings: [...left, ...findings],
    missing,
  }
}

/** How the model knows an edit again. */
function nameOf({ action, page }: SlideEdit, index: number): string {
  return `${index + 1}. ${action}${page?.title ? ` “${page.title}”` : ''}`
}
