/*
 * Checks how delivered files are named, grouped into web sites, opened with local applications and
 * shown as pictures. The first two groups of tests call plain functions. The others run
 * `useOpenMethods` and `useArtifactImages` inside one shared effect scope, with mocked actions in
 * place of the application. Each of these tests builds its own actions, so call counts and
 * one-time failures stay within it, even though several tests use the same `TABLE`.
 */
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { ConversationEntryArtifact } from '../../domain/entry.ts'
import { ArtifactId } from '../../domain/identifiers.ts'
import { mediaTypeFromExtension } from '../../ledger/message-artifacts.ts'
import type { ArtifactOpenActions } from '../definitions/artifact-open-actions.ts'
import { artifactKindOf } from './artifact-kind.ts'
import { findDeliveredSites } from './delivered-sites.ts'
import { useArtifactImages } from './use-artifact-images.ts'
import { useOpenMethods } from './use-open-methods.ts'

const TABLE = delivered({ name: 'quotes.xlsx', source: '/roof/quotes.xlsx' })
const WRITER: LocalOpenMethod = { id: 'writer', label: 'Writer', mode: 'office' }
const SHEETS: LocalOpenMethod = { id: 'sheets', label: 'Sheets', mode: 'office', isDefault: true }

/**
 * The composables need an active effect scope, as no component is mounted here. It is not stopped
 * between tests, so effects of earlier cards live on.
 */
const scope = effectScope()
// Only the picture test fakes the timers; resetting them here also works when one of its
// assertions fails.
afterEach(() => void vi.useRealTimers())

test('names the kind of a delivery', () => {
  // In order: the extension counts in capitals too, `key` is a presentation, a note wins over its
  // image type, a web application is known by its media type, an image type wins over `txt`, and
  // what nothing matches is a plain file.
  const kinds = [
    delivered({ name: 'report.CSV' }),
    delivered({ name: 'talk.key' }),
    delivered({ name: 'a.png', mediaType: 'image/png', semanticKind: 'note' }),
    delivered({ name: 'a', mediaType: 'application/vnd.quillstead.web-application+json' }),
    delivered({ name: 'a.txt', mediaType: 'image/png' }),
    delivered({ name: 'data.bin' }),
  ].map(artifactKindOf)
  expect(kinds).toEqual(['spreadsheet', 'presentation', 'note', 'application', 'image', 'file'])
})

// Each row holds a title, the delivered paths, the pages expected to stand for sites, and the
// files that belong to no site. In the first row `party/about/index.html` lies below
// `party/index.html`, so both fall to the folder `/home/party/` and only the upper page is shown.
test.each([
  [
    'a page stands for its styles, pictures and further pages',
    ['party/sun.svg', 'party/way.html', 'party/css/style.css', 'party/index.html', 'party/about/index.html'],
    ['party/index.html'],
    [],
  ],
  ['documents beside a page are no part of it', ['list.html', 'list.xlsx', 'list.css'], ['list.html'], ['list.xlsx']],
  [
    'each folder without a common page is a site of its own',
    ['notes.html', 'a/index.html', 'a/b.js', 'c/d.html', 'photos/e.png'],
    ['notes.html', 'a/index.html', 'c/d.html'],
    [],
  ],
  [
    'what lies beside a site stands alone',
    ['photos/us.png', 'party/index.html'],
    ['party/index.html'],
    ['photos/us.png'],
  ],
  ['without a page there is no site', ['style.css', 'us.png'], [], ['style.css', 'us.png']],
])('%s', (_what, sources, pages, others) => {
  // A part of a site is recognised by its media type, so the default type of `delivered` would not
  // do here.
  const artifacts = sources.map((source) =>
    delivered({ name: source, source: `/home/${source}`, mediaType: mediaTypeFromExtension(source) }),
  )
  const sites = findDeliveredSites(artifacts)
  expect(sites.pages.map(({ name }) => name)).toEqual(pages)
  // Comparing by identity works because `findDeliveredSites` hands back the same objects it was
  // given.
  const alone = artifacts.filter((one) => !sites.pages.includes(one) && !sites.parts.includes(one))
  expect(alone.map(({ name }) => name)).toEqual(others)
})

test('offers the applications that open a file, and keeps the chosen one for every card of it', async () => {
  const actions = openActions([WRITER, SHEETS])
  const first = methodsOf(TABLE, actions)
  // The methods arrive asynchronously; until somebody chooses, the one marked as default is
  // selected.
  await vi.waitFor(() => expect(first.selected.value).toEqual(SHEETS))
  await first.choose(WRITER)
  expect(actions.openWith).toHaveBeenCalledWith(TABLE.id, 'writer')

  const later = methodsOf(TABLE, actions)
  // There is no waiting here on purpose: a later card must have the choice at once, from what the
  // first card has read.
  expect(later.selected.value).toEqual(WRITER)
  expect(actions.listMethods).toHaveBeenCalledTimes(1)

  // The id and the source stay the same, so the new name alone makes the card read the methods
  // afresh and fall back to the default.
  const renamed = methodsOf({ ...TABLE, name: 'roof.xlsx' }, actions)
  await vi.waitFor(() => expect(renamed.selected.value).toEqual(SHEETS))
})

test('says why a file was not opened, and asks again for applications that could not be read', async () => {
  const actions = openActions([SHEETS])
  // Only the first call fails. The next one falls through to the mock's usual answer, which is
  // what `retry` gets.
  actions.listMethods.mockRejectedValueOnce(new Error('The disk sleeps'))
  actions.openWith.mockRejectedValueOnce(new Error('Sheets has gone'))
  const file = methodsOf(TABLE, actions)
  await vi.waitFor(() => expect(file.state.value).toMatchObject({ error: 'The disk sleeps' }))
  await file.retry()
  expect(file.selected.value).toEqual(SHEETS)
  await file.open(SHEETS)
  // A failed opening keeps the methods and ends the opening state, so the user can try again from
  // the same card.
  expect(file.state.value).toMatchObject({ error: 'Sheets has gone', methods: [SHEETS], isOpening: false })
})

test('a file of a folder that was moved says so in words, and the next card of it finds the folder again', async () => {
  const actions = openActions([SHEETS])
  // This is the raw wording of a Node error. The card must replace it with a sentence saying that
  // the folder no longer exists.
  actions.listMethods.mockRejectedValueOnce(new Error("ENOENT: no such file or directory, realpath '/roof'"))
  const file = methodsOf(TABLE, actions)
  await vi.waitFor(() => expect(file.state.value?.error).toBe('文件夹已不存在。'))
  // The failure must not be remembered for the file: a new card asks again, without `retry`, and
  // gets the methods.
  const next = methodsOf(TABLE, actions)
  await vi.waitFor(() => expect(next.state.value).toMatchObject({ error: '', methods: [SHEETS] }))
})

test.each([
  ['lies elsewhere', { source: 'https://files.example/a.pdf' }],
  ['has gone', { availability: 'missing' }],
  ['is a web application', { semanticKind: 'application' }],
] as const)('offers no application for a file that %s', (_what, change) => {
  const actions = openActions([SHEETS])
  // No state at all, rather than an empty list, means that the card has nothing to offer; the
  // methods are not even asked for.
  expect(methodsOf({ ...TABLE, ...change }, actions).state.value).toBeUndefined()
  expect(actions.listMethods).not.toHaveBeenCalled()
})

test('loads pictures from where the page can, and the latest of them', async () => {
  vi.useFakeTimers()
  const remote = delivered({ name: 'a.png', mediaType: 'image/png', source: 'https://pictures.example/a.png' })
  const local = delivered({ name: 'b.png', mediaType: 'image/png', source: '/roof/b.png' })
  const lost = delivered({ name: 'c.png', mediaType: 'image/png', source: '/roof/c.png' })
  const late = Promise.withResolvers<string>()
  // The first request hangs on `late`. Later ones answer at once, with an empty address for any
  // picture but `local`.
  const previewUrl = vi
    .fn<(id: string) => Promise<string>>(async (id) => (id === local.id ? 'quillstead-preview://local/b' : ''))
    .mockReturnValueOnce(late.promise)
  const actions = { previewUrl }
  const images = shallowRef([local])
  const pictures = scope.run(() =>
    useArtifactImages({ images: () => images.value, actions: () => actions, workspaceRoot: () => undefined }),
  )!
  // The list changes while the first request is still unanswered, so two answers for `local`
  // compete.
  images.value = [remote, local, lost]
  await vi.waitFor(() => expect(pictures.viewOf(local).address).toBe('quillstead-preview://local/b'))
  late.resolve('quillstead-preview://local/old')
  // Lets the callbacks that already wait for this promise run first, so that an outdated answer
  // would show in the next check.
  await late.promise
  expect(pictures.viewOf(local).address).toBe('quillstead-preview://local/b')
  // An empty address counts as a failure.
  expect(pictures.viewOf(lost)).toMatchObject({ state: 'failed' })
  expect(pictures.viewOf(remote)).toMatchObject({ address: remote.source, state: 'shown' })

  pictures.markBroken(remote)
  pictures.markBroken(local)
  // A broken remote picture is tried again by itself, while a broken local one fails until
  // `loadAgain` is called.
  expect([remote, local].map((image) => pictures.viewOf(image).state)).toEqual(['retrying', 'failed'])
  pictures.loadAgain(local)
  expect(pictures.viewOf(local).state).toBe('shown')
})

/**
 * The id is made from the name, so two deliveries of the same name share it unless `known` brings
 * another. What is known is spread last and wins over the defaults.
 */
function delivered(known: Partial<ConversationEntryArtifact>): ConversationEntryArtifact {
  const name = known.name ?? 'file'
  return { id: ArtifactId(name), name, mediaType: 'application/octet-stream', availability: 'available', ...known }
}

function openActions(methods: LocalOpenMethod[]) {
  return {
    listMethods: vi.fn<NonNullable<ArtifactOpenActions['listMethods']>>(async () => methods),
    openWith: vi.fn<NonNullable<ArtifactOpenActions['openWith']>>(async () => {}),
  }
}

function methodsOf(file: ConversationEntryArtifact, actions: ArtifactOpenActions) {
  // `run` gives undefined only for a stopped scope, and this one is never stopped.
  return scope.run(() => useOpenMethods({ file: () => file, actions: () => actions, workspaceRoot: () => '/roof' }))!
}
