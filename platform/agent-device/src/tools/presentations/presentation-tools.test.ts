/*
 * Runs the presentation tool inside a whole test agent: a scripted provider answers with tool
 * calls, the agent carries them out, and the tests look at the results, the messages sent back and
 * the published files. The turns of a script are used up in order across all questions of a test,
 * so each `ask` goes on where the last one stopped. Published decks are opened again with the
 * office engine, which shows what is really in the file and not just what the tool has said.
 */
import { randomUUID } from 'node:crypto'
import { readdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { decodeRuntimeOfficePresentationManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import { deck, textBox } from '@quillstead/office-engine/deck/deck.fixture'
import { openEditableDeck } from '@quillstead/office-engine/writing/editable-deck'
import { openEditableParts } from '@quillstead/office-package/editable-parts'
import { call } from '@quillstead/test-model-provider/turns'
import { imageSize } from 'image-size'
import { afterEach, expect, test } from 'vitest'
import { sheetText } from '../../attachments/sheet-text.ts'
import { openTestAgent, routeTo, type TestAgent } from '../../loop/agent-loop.fixture.ts'
import { createTemplateFiles, shippedPresentations } from '../../presentations/template-files.ts'
import type { AuthorAnswer } from './author-answers.ts'
import { GUIDE_NOTE } from './presentation-guide.ts'
import { UNSEEN } from './unseen-decks.fixture.ts'

/**
 * Each test must assign its own agent, as this one is closed after every test.
 */
let agent: TestAgent
afterEach(() => agent.close())

/** For a conversation in which the agent knows how presentations are made. */
async function openAuthor(options: Parameters<typeof openTestAgent>[0]): Promise<TestAgent> {
  // The note has to be kept before the first question; without it the first “begin” is answered
  // with a pointer to “describe”, as the first test shows.
  const opened = await openTestAgent(options)
  opened.device.journal.keep(opened.chat.id, GUIDE_NOTE, '')
  return opened
}

const author = (operation: string, parameters: object = {}) => call('presentation_author', { operation, parameters })
/**
 * No action is given, and the tool takes these as “add”. The edits below call the slides by
 * number, so “2” is the narrative one.
 */
const SLIDES = [
  { page: { layout: 'cover', title: 'One year on', text: 'For the partners' } },
  { page: { layout: 'narrative', title: 'Mornings carry the day', text: '- Two of three loaves\n- Coffee follows' } },
]
const BOX = { id: 5, x: 0, y: 0, width: 600, height: 100 }
const NO_OTHERS = { list: () => [], fileOf: () => undefined }

/**
 * Gives one text per request that the provider got: the definition of the tool as the model saw it
 * then, or undefined where it wasn't offered.
 */
function offered({ provider }: TestAgent): string[] {
  return provider.requests.map(({ body }) => {
    const tools = (body.tools ?? []) as { function: { name: string } }[]
    return JSON.stringify(tools.map((tool) => tool.function).find(({ name }) => name === 'presentation_author'))
  })
}

/**
 * The last request repeats the conversation so far, so it holds the results of the earlier calls
 * too, in their order.
 */
const toldResults = ({ provider }: TestAgent) =>
  provider.requests
    .at(-1)!
    .body.messages.filter(({ role }) => role === 'tool')
    .map(({ content }) => String(content))

test('a presentation is begun, changed and published, and each step shows what has changed', async () => {
  const change = { action: 'set', page_id: '2', page: { title: 'Mornings matter' } }
  // The first “begin” comes before the agent knows the guide, so it has to be asked again with
  // slides after “describe”.
  const turns = [
    [author('begin', { title: 'One year on' })],
    [author('describe')],
    [author('begin', { title: 'One year on', operations: SLIDES })],
    [author('edit', { operations: [change] })],
    [author('compile')],
    [author('publish')],
    ['There it is.'],
  ]
  agent = await openTestAgent({ turns })
  // With vision, “compile” can hand its sheets to the model as pictures, which is checked below in
  // the messages.
  const run = await agent.ask('Make slides', { model_selection: routeTo(agent.provider, 'openai', { vision: true }) })
  // A set with a single member proves that the definition was the same in all requests, also
  // before the guide was told.
  expect(new Set(offered(agent))).toEqual(new Set([expect.stringContaining('"doughnut"')]))
  expect(toldResults(agent).slice(0, 2)).toEqual([expect.stringContaining('describe'), 'How slides are made'])

  const { calls } = await agent.outcome(run)
  // The first two calls brought only the hint and the guide, so they are skipped.
  const [, , begun, edited, compiled, published] = calls.map(({ result }) => result as AuthorAnswer)
  const [cover, reason] = begun!.draft!.page_ids
  expect(begun!.previews!.map(({ page_id }) => page_id)).toEqual([cover, reason])
  expect(edited).toMatchObject({ value: { pages: [{ title: 'One year on' }, { title: 'Mornings matter' }] } })
  // The match also compares the length of the list: slide 2 alone was changed, so it alone is
  // drawn again.
  expect(edited!.previews).toMatchObject([{ page_id: reason }])
  const picture = await agent.device.port.readContent(edited!.previews![0]!.image)
  expect(imageSize(new Uint8Array(picture))).toMatchObject({ type: 'png', width: 800 })

  expect(compiled).toMatchObject({ status: 'completed', sheets: [expect.any(String)] })
  expect(JSON.stringify(agent.provider.requests.at(-1)!.body.messages)).toContain('data:image/png;base64')

  const { artifact_id } = published!.artifact!
  const { versions, artifact } = await agent.device.port.getArtifact(artifact_id)
  expect(artifact).toMatchObject({ title: 'One year on', kind: 'presentation' })
  const manifest = new Uint8Array(await agent.device.port.readContent(versions[0]!.content_ref))
  expect((await decodeRuntimeOfficePresentationManifest(manifest, versions[0]!)).pages).toHaveLength(2)
  // Publishing leaves no folder of the draft behind.
  expect(await readdir(path.join(agent.workspace, '../state/drafts'))).toEqual([])
})

/** The .pptx of the only presentation, version by version. */
async function published({ device, chat }: TestAgent): Promise<Uint8Array[]> {
  const [artifact] = (await device.port.listArtifacts(chat.id)).artifacts
  const { versions } = await device.port.getArtifact(artifact!.artifact_id)
  return Promise.all(versions.map(async (one) => new Uint8Array(await device.port.readContent(one.content_ref))))
}

const titlesIn = (file: Uint8Array) =>
  openEditableDeck(file)
    .pages()
    .map(({ title }) => title)

test('what can’t be made is named, and a presentation with faults is delivered when it is wanted all the same', async () => {
  // Forty rows are more than a slide takes, so this table is refused, as is the picture that
  // doesn't exist.
  const table = Array.from({ length: 40 }, (_, row) => [`Row ${row}`, 'x'])
  const operations = [...SLIDES, { page: { title: 'All rows', table } }, { title: 'Harbour', picture: 'harbour.png' }]
  // Two of the four slides are refused at the start. The first “publish” gives them back for
  // revision, even after a passed review, and the second one delivers what there is. The last
  // “begin” has just the two bad slides.
  const turns = [
    [author('begin', { title: 'One year on', operations })],
    [author('review', { decision: 'passed' })],
    [author('publish')],
    [author('publish')],
    [author('begin', { operations: operations.slice(2) })],
    ['There it is.'],
  ]
  agent = await openAuthor({ turns, presentations: UNSEEN })
  const run = await agent.ask('Make slides')
  const { calls } = await agent.outcome(run)
  // A call in which every slide is refused fails as a whole, so its result has no status.
  expect(calls.map(({ result }) => (result as AuthorAnswer).status)).toEqual([
    'needs_revision',
    'needs_revision',
    'needs_revision',
    'completed',
    undefined,
  ])
  // Neither the delivered draft nor the failed beginning has left a folder.
  expect(await readdir(path.join(agent.workspace, '../state/drafts'))).toEqual([])
  const [begun, , refused] = toldResults(agent)
  // The refusals are told when they happen and once more when publishing is held up. The numbers
  // are places in the list of operations, from 1, and not slide numbers.
  for (const told of [begun, refused]) {
    expect(told).toContain('3. add “All rows”: The table has 40 rows')
    expect(told).toContain('4. add “Harbour”: There is no picture "harbour.png"')
  }
  expect((await published(agent)).map(titlesIn)).toEqual([['One year on', 'Mornings carry the day']])
})

test('the agent goes on from what people have made of the file', async () => {
  const change = { action: 'set', page_id: '2', page: { text: '- Two of three loaves' } }
  const turns = [
    [author('begin', { title: 'Year', operations: SLIDES }), author('publish')],
    ['There it is.'],
    [author('open'), author('edit', { operations: [change] }), author('publish')],
    ['Done.'],
    [author('open', { path: 'Foreign.pptx' })],
  ]
  agent = await openAuthor({ turns, presentations: UNSEEN })
  await agent.ask('Make slides')
  const [first] = await published(agent)
  // Stands for a person who saves the published file in the folder and changes its title there.
  // The saved copy keeps its origin, by which “open” recognises it without being given a path.
  const byHand = openEditableDeck(first!)
  byHand.set(byHand.pages()[0]!.id, { title: 'Our first year' })
  await writeFile(path.join(agent.workspace, 'Year.pptx'), byHand.save())
  // Is listed among the decks of the folder although it can't be read as one; looking for the
  // right file must get past it.
  await writeFile(path.join(agent.workspace, 'Broken.pptx'), 'Hello')
  await writeFile(path.join(agent.workspace, 'Foreign.pptx'), deck([{ shapes: textBox(BOX, 'Anything') }]))

  await agent.ask('Shorter, please')
  const versions = await published(agent)
  // The second version has the title that was changed by hand, while the first stays as it was
  // published.
  expect(versions.map(titlesIn)).toEqual([
    ['One year on', 'Mornings carry the day'],
    ['Our first year', 'Mornings carry the day'],
  ])
  // The version is written into the file itself. A saved copy counts as the current one only while
  // this number agrees with that of the artifact.
  expect(versions.map((file) => openEditableDeck(file).origin?.version)).toEqual([1, 2])

  const run = await agent.ask('And this one?')
  const [opened] = (await agent.outcome(run)).calls
  // This file has no origin that belongs to the conversation, so its title comes from its name
  // without the ending.
  expect(opened!.result).toMatchObject({ value: { title: 'Foreign', pages: [{ text: 'Anything' }] } })
})

test('what people save while the agent asks them is not lost when it delivers', async () => {
  const shorten = author('edit', { operations: [{ action: 'set', page_id: '2', page: { text: '- Two of three' } }] })
  // The draft stays open across two questions, and the file changes in between. “publish” is then
  // refused, and the agent opens the file anew and repeats its edit.
  const turns = [
    [author('begin', { title: 'Year', operations: SLIDES }), author('publish')],
    ['There it is.'],
    [author('open'), shorten],
    ['Shall I deliver it?'],
    [author('publish')],
    [author('open'), shorten, author('publish')],
    ['Done.'],
  ]
  agent = await openAuthor({ turns, presentations: UNSEEN })
  await agent.ask('Make slides')
  const [first] = await published(agent)
  const file = path.join(agent.workspace, 'Year.pptx')
  // Saved unchanged before the agent opens it, so the draft remembers the digest of exactly these
  // bytes.
  await writeFile(file, first!)
  await agent.ask('Shorter, please')
  const byHand = openEditableDeck(first!)
  byHand.set(byHand.pages()[0]!.id, { title: 'Our first year' })
  // The same file now has other bytes, so its digest no longer agrees with the one the draft was
  // opened with.
  await writeFile(file, byHand.save())

  await agent.ask('Yes')
  expect(toldResults(agent).join('\n')).toContain('has changed since you opened it')
  // A refused publication must not make a version, so there are two in all.
  const [, second, ...others] = await published(agent)
  // Both changes are there: the title by hand and the shorter text from the repeated edit.
  expect(openEditableDeck(second!).pages()).toMatchObject([{ title: 'Our first year' }, { text: '- Two of three' }])
  expect(others).toEqual([])
  // The outdated draft is gone too, not only the one that was delivered.
  expect(await readdir(path.join(agent.workspace, '../state/drafts'))).toEqual([])
})

test('a number that the agent changes in a chart reaches its workbook', async () => {
  const chart = (value: number) => ({
    type: 'column',
    categories: ['Q1', 'Q2'],
    series: [{ name: 'Bread', values: [52, value] }],
  })
  const page = { layout: 'chart', title: 'Bread sells', text: 'More each time', chart: chart(61) }
  // Gives the whole chart again with 64 in place of 61, the one number that differs.
  const change = { action: 'set', page_id: '1', page: { chart: chart(64) } }
  const turns = [
    [author('begin', { operations: [{ page }] }), author('edit', { operations: [change] }), author('publish')],
  ]
  agent = await openAuthor({ turns: [...turns, ['There it is.']], presentations: UNSEEN })
  await agent.ask('Make slides')
  const [file] = await published(agent)
  // A .pptx is a package of parts, and the data behind a chart lies in it as an .xlsx of its own.
  const workbook = [...openEditableParts(file!).parts].find(([name]) => name.endsWith('.xlsx'))![1]
  expect(sheetText(workbook).text).toContain('Q2\t64')
  // The chart also holds its values apart from the workbook. Both must say 64, or the slide would
  // show one number and its data another.
  expect(openEditableDeck(file!).pages()[0]!.chart!.series[0]!.values).toEqual([52, 64])
})

test('the template that a message names is told, and presentations look like it', async () => {
  // Takes the reference from the shipped templates alone, as NO_OTHERS adds none.
  const night = createTemplateFiles(shippedPresentations(import.meta.filename), NO_OTHERS)
    .list()
    .find(({ name }) => name === 'Night')!
  // “begin” names no template, so the one from the message has to be found through the journal.
  agent = await openAuthor({
    turns: [[author('begin', { operations: SLIDES }), author('publish')]],
    presentations: UNSEEN,
  })
  await agent.ask('Make slides', { presentation_template: night.reference })
  // The first request shows what the model knew before it made any slide: the name of the template
  // and its layouts.
  const asked = JSON.stringify(agent.provider.requests[0]!.body.messages)
  expect(asked).toContain('“Night”')
  expect(asked).toContain('- Quote: title')
  const [file] = await published(agent)
  // The file remembers its template, so this holds for the delivered deck and not just for the
  // draft.
  expect(openEditableDeck(file!).origin?.templateRef).toContain(night.reference.template_id)

  // A fresh id belongs to no template. The message itself is turned down, with the id in the
  // error.
  const unknown = { ...night.reference, template_id: randomUUID() }
  await expect(agent.say('Again', { presentation_template: unknown })).rejects.toMatchObject({
    message: expect.stringContaining(unknown.template_id),
  })
})
