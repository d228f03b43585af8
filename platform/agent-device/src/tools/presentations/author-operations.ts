/*
 * Carries out the operations by which an agent writes presentations. Drafts come from `begin` or
 * `open`, are changed by `edit`, looked at by `compile`, and turned into an artifact by `publish`.
 * The files are worked on through `workOnDeck`, while the notes of a draft carry page ids,
 * findings and the warning from one operation to the next. Records are changed in the `commit`
 * that an outcome may bring, so a call that fails before it leaves them as they were.
 */
import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import type { DraftPage } from '../../presentations/deck-work.ts'
import type { Draft, DraftNotes } from '../../presentations/drafts.ts'
import { templateName } from '../../presentations/template-files.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { ToolCall } from '../../tool-contract/tool.ts'
import { titleOf } from '../artifacts/titles.ts'
import { answerTo, diagnosticsOf, draftIn, partOf } from './author-answers.ts'
import type { AuthorParameters, Operation } from './author-arguments.ts'
import type { AuthorDependencies, AuthorOutcome, AuthorScene } from './author-scene.ts'
import { changeDraft, GO_ON, MEND, previewsOf } from './changed-draft.ts'
import { templateFor, templateOf } from './chosen-template.ts'
import { digestOf, isOutdated, openDeckOf } from './opened-deck.ts'
import { GUIDE_NOTE } from './presentation-guide.ts'

type Operate = (parameters: AuthorParameters, scene: AuthorScene) => Promise<AuthorOutcome>

/** What each operation does. */
export function createAuthorOperations(dependencies: AuthorDependencies): Record<Operation, Operate> {
  const { journal, contents, artifacts, drafts, templates, decks, workOnDeck, guide } = dependencies

  function draftFor({ draft_id: id }: AuthorParameters, { conversationId }: ToolCall): Draft {
    const open = drafts.ofConversation(conversationId)
    // Without an id the first draft of the list is taken. An id is looked for among the drafts of
    // this conversation alone, so one from elsewhere counts as unknown.
    const draft = id === undefined ? open[0] : open.find((one) => one.id === id)
    if (draft) return draft
    const others = open.map((one) => `${one.id} (“${one.title}”)`).join(', ')
    throw new ToolFailure(
      `There is no such draft. ${others ? `There is: ${others}` : 'Begin one, or open a presentation that is published.'}`,
    )
  }

  /** Those that were opened from the same presentation, and lack what this one brings. */
  function othersOf({ id, conversationId, artifactId, notes }: Draft): Draft[] {
    return drafts.ofConversation(conversationId).filter((other) => {
      // Drafts without a path have undefined on both sides, and would count as the same file
      // without the first check. The null check of `artifactId` below does the same for drafts
      // that belong to no artifact.
      const isSameFile = notes.opened?.path !== undefined && other.notes.opened?.path === notes.opened.path
      return other.id !== id && (isSameFile || (artifactId !== null && other.artifactId === artifactId))
    })
  }

  return {
    async describe(_, { call }) {
      return {
        answer: answerTo('describe', { value: { guide: await guide() } }),
        commit: () => journal.keep(call.conversationId, GUIDE_NOTE, ''),
      }
    },

    async template({ template_ref: wanted, pointer }, { call }) {
      // With neither given, the templates are listed and no deck is opened. A pointer alone goes
      // on to the layouts, with the template that `templateFor` finds for no name.
      if (wanted === undefined && pointer === undefined) {
        const known = templates.list().map(({ name, reference }) => ({ name, template_ref: reference.template_id }))
        return { answer: answerTo('template', { value: { templates: known } }) }
      }
      const { file, name: title } = templateFor(wanted, call, dependencies)
      const { layouts } = await workOnDeck({ work: 'layouts', file }, call.signal)
      const named = layouts.map(({ layout: name, sample, room }) => ({ name, sample, room }))
      // If all layouts are too long to be read at once, only their names are listed.
      const part = partOf('layouts', named, pointer, ({ name }) => ({ name }))
      return { answer: answerTo('template', withTitle(part, title)) }
    },

    async begin({ title, template_ref: wanted, operations }, scene) {
      const { conversationId, runId, invocationId } = scene.call
      const { file, reference } = templateFor(wanted, scene.call, dependencies)
      // `||` passes over empty titles too: the order is the given title, that of the first slide
      // that has one, then “Presentation”.
      const firstTitle = operations.find(({ page }) => page?.title)?.page?.title
      const draft: Draft = {
        id: invocationId,
        number: 0,
        conversationId,
        runId,
        title: titleOf(title || firstTitle || 'Presentation'),
        artifactId: null,
        notes: { ...NO_NOTES, templateRef: templateName(reference) },
      }
      // The work starts from the file of the template here, while `edit` hands over the draft's
      // own.
      return changeDraft('begin', draft, operations, scene, { file, isNew: true }, dependencies)
    },

    async open(parameters, scene) {
      const { conversationId, runId, invocationId } = scene.call
      const { file, title, pages, origin, artifactId, path: named } = await openDeckOf(parameters, dependencies, scene)
      const next = await drafts.nextOf({ id: invocationId, number: 0 })
      // The draft gets a copy, so that edits leave the opened file alone. The mode lets only the
      // owner read and write it.
      await replaceFile(drafts.fileOf(next), createReadStream(file), { mode: 0o600 })
      // Taken from the copy, not from the source: if the source changes meanwhile, the digest
      // still belongs to what the draft holds.
      const opened = { sha256: await digestOf(drafts.fileOf(next)), ...(named !== undefined && { path: named }) }
      // The page ids are filled in at once, since `withSlides` would take an opened presentation
      // for an empty draft otherwise.
      const draft: Draft = {
        ...next,
        conversationId,
        runId,
        title,
        artifactId,
        notes: { ...NO_NOTES, templateRef: origin?.templateRef ?? null, pageIds: pages.map(({ id }) => id), opened },
      }
      const part = partOf('pages', pages.map(toldPage), parameters.pointer, briefPage)
      return {
        answer: answerTo('open', { ...draftIn(draft), ...withTitle(part, title), next: GO_ON }),
        commit: () => drafts.keep(draft),
      }
    },

    async read(parameters, { call }) {
      const draft = draftFor(parameters, call)
      const { pages } = await workOnDeck({ work: 'read', file: drafts.fileOf(draft) }, call.signal)
      const part = partOf('pages', pages.map(toldPage), parameters.pointer, briefPage)
      return { answer: answerTo('read', { ...draftIn(draft), ...withTitle(part, draft.title) }) }
    },

    async edit(parameters, scene) {
      const draft = draftFor(parameters, scene.call)
      const { operations } = parameters
      // `readAuthorCall` gives an empty list when operations are left out, so this covers both
      // cases.
      if (operations.length === 0) throw new ToolFailure('“operations” is empty: say what to add, set, move or remove')
      return changeDraft('edit', draft, operations, scene, { file: drafts.fileOf(draft) }, dependencies)
    },

    async compile(parameters, { call, canSee, folder }) {
      const draft = withSlides(draftFor(parameters, call))
      // The pointer `/pages/6` has the sheets start at index 6, the seventh slide. Without one
      // they start at the first.
      const from = Number(/\/pages\/(\d+)/.exec(parameters.pointer ?? '')?.[1] ?? 0)
      const { findings, drawn, sheets } = await workOnDeck(
        {
          work: 'look',
          file: drafts.fileOf(draft),
          ...templateOf(draft, templates),
          drawings: folder,
          checked: draft.notes.changed,
          ...(canSee && { sheetsFrom: from }),
        },
        call.signal,
      )
      // New findings replace the former ones, while `missing` and the other notes stay. `compile`
      // tells of both, and the draft is kept with them in `commit`.
      const seen = { ...draft, notes: { ...draft.notes, findings } }
      const diagnostics = diagnosticsOf(seen)
      // `map` starts storing all sheets at once, and `Promise.all` below waits for them and keeps
      // their order.
      const stored = sheets.map(async (file) => {
        return (await contents.receive(await readFile(file), 'image/png')).contentId!.value
      })
      return {
        answer: answerTo('compile', {
          ...draftIn(seen),
          ...(diagnostics.length > 0 && { diagnostics }),
          ...(await previewsOf(drawn, contents)),
          ...(sheets.length > 0 && { sheets: await Promise.all(stored) }),
          next: [sheets.length > 0 && LOOK, diagnostics.length > 0 ? MEND : GO_ON].filter(Boolean).join(' '),
        }),
        commit: () => drafts.keep(seen),
      }
    },

    // Brings no `commit`: neither the decision nor the findings given here are kept with the
    // draft, and `publish` doesn't ask for them.
    async review(parameters, { call }) {
      const draft = withSlides(draftFor(parameters, call))
      const own = parameters.findings?.map((message) => ({ message })) ?? []
      const diagnostics = [...own, ...diagnosticsOf(draft)]
      // A pass counts only when nothing is left to put right: `passed` with one open finding still
      // comes to `needs_revision`.
      const isPassed = /^pass/i.test(parameters.decision ?? '') && diagnostics.length === 0
      // The status is given outright, since `answerTo` would call an answer without diagnostics
      // completed, even when the decision was no pass.
      return {
        answer: answerTo('review', {
          ...draftIn(draft),
          status: isPassed ? 'completed' : 'needs_revision',
          decision: isPassed ? 'passed' : 'needs_revision',
          ...(diagnostics.length > 0 && { diagnostics }),
          next: isPassed ? 'Publish it now.' : MEND,
        }),
      }
    },

    async publish(parameters, scene) {
      const { call, folder } = scene
      const draft = withSlides(draftFor(parameters, call))
      // Comes before the warning, so that an outdated draft is refused however often it is
      // published.
      if (await isOutdated(draft, dependencies, scene)) {
        throw new ToolFailure(
          `“${draft.title}” has changed since you opened it, and your draft lacks that. Open it anew, make your changes there, and publish that.`,
        )
      }
      const diagnostics = diagnosticsOf(draft)
      // The first attempt with open findings ends here and publishes nothing. Its `commit` keeps
      // `isWarned`, which lets a second attempt through.
      if (diagnostics.length > 0 && !draft.notes.isWarned) {
        const warned = { ...draft, notes: { ...draft.notes, isWarned: true } }
        const next = `${MEND} If it has to stay so, publish again.`
        return {
          answer: answerTo('publish', { ...draftIn(draft), diagnostics, next }),
          commit: () => drafts.keep(warned),
        }
      }
      // All that has made it may have been taken back.
      const known = draft.artifactId === null ? undefined : artifacts.find(draft.artifactId)
      // If the artifact is no longer found, the draft is published as a new one, under the id of
      // this call.
      const artifactId = known?.id ?? call.invocationId
      // Has to be known before the file is written, since it is part of the `origin` that goes
      // along with that work.
      const version = artifacts.nextVersion(artifactId)
      const title = known?.title ?? draft.title
      const output = path.join(folder, 'published.pptx')
      const origin = { artifactId, version, templateRef: draft.notes.templateRef ?? '' }
      const file = drafts.fileOf(draft)
      // There is nothing to edit any more: this run writes the draft with its origin to `output`.
      await workOnDeck({ work: 'change', file, edits: [], origin, output }, call.signal)
      const pptx = await contents.receiveStream(createReadStream(output), PPTX_MEDIA_TYPE)
      const { preparedId, problem } = await decks.prepare(pptx, title, call.signal)
      // If the deck couldn't be prepared, the bare file is published all the same, and the answer
      // tells the problem. Otherwise the content is described by a function, once its id is given.
      const content = preparedId === undefined ? pptx : (id: string, at: number) => decks.describe(preparedId, id, at)
      return {
        answer: answerTo('publish', {
          ...draftIn(draft),
          artifact: { status: 'ready', artifact_id: artifactId, version, title },
          next: problem === undefined ? CHANGE_LATER : `Its slides can’t be shown here, though: ${problem}`,
        }),
        commit() {
          if (known) artifacts.renew(call, artifactId, content)
          else artifacts.create(call, { kind: ArtifactKind.PRESENTATION, title, content })
          // The drafts go after the artifact is recorded, so a failure before that leaves them to
          // try again.
          for (const one of [draft, ...othersOf(draft)]) drafts.remove(one)
        },
      }
    },
  }
}

/**
 * `begin` and `open` spread this into notes of their own, but the lists in it are shared. They
 * have to be replaced, not changed in place.
 */
const NO_NOTES: DraftNotes = {
  templateRef: null,
  pageIds: [],
  changed: [],
  findings: [],
  missing: [],
  isWarned: false,
}

const LOOK = 'Look at the slides: each picture shows six, row by row.'
const CHANGE_LATER = 'For later changes open it by its artifact_id.'

/**
 * Returns the draft, so `compile`, `review` and `publish` can wrap their lookup in it and stop
 * before any work on an empty deck.
 */
function withSlides(draft: Draft): Draft {
  if (draft.notes.pageIds.length > 0) return draft
  throw new ToolFailure('The draft has no slides yet. Add some by edit.')
}

/**
 * The id gets the name that edits use for it, so the agent can hand it back as it was read.
 */
function toldPage({ id, ...page }: DraftPage): { page_id: string; title?: string } {
  return { page_id: id, ...page }
}

/**
 * JSON drops undefined members, so a slide without a title is given an empty one to show that it
 * has none.
 */
function briefPage({ title = '' }: { title?: string }): object {
  return { title }
}

/**
 * Adds the title within `value` and leaves `pointer` and the mark of a shortened list as they are.
 */
function withTitle<Part extends { value?: unknown }>(part: Part, title: string): Part {
  return { ...part, value: { title, ...(part.value as object) } }
}
