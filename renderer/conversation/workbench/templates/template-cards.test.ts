/*
 * Covers what the template shelf shows: how templates and import jobs merge into cards, which
 * state and action a card has, when pages are counted, and how long read answers are kept.
 * Templates and jobs go through the real parsers, so the cases start from replies in the service's
 * own form. The cache test relies on fake timers to reach the exact moment of expiry.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  selectableTemplate,
  type TemplateCardSubject,
  templateCardAction,
  templateCardState,
  templateProgress,
} from './template-card-state.ts'
import { mergePresentationTemplateCards } from './template-cards.ts'
import { presentationTemplateReadCache as cache } from './template-read-cache.ts'
import { parseTemplate, parseTemplateJob } from './template-records.ts'
import { templateId, templateReply } from './templates.fixture.ts'

/**
 * The parsers may return nothing for a reply they can't use. These are known to parse, hence the
 * `!`.
 */
const item = (more = {}) => parseTemplate(templateReply(1, more))!
const job = (more = {}) => parseTemplateJob({ job_id: 'job', name: 'Roof', status: 'running', ...more })!

test('shows a template and the file that it is made of as one card, and other files before it', () => {
  const templates = [item(), item({ ...templateReply(2), scope: 'public' })]
  // The first job carries the id of a template and joins its card. The second has only its own id,
  // so it becomes a card of its own.
  const jobs = [job({ template_id: templateId(1) }), job({ job_id: 'new', name: 'The Roof' })]
  const keysOf = (...[scope, query]: ['all' | 'public', string]) =>
    mergePresentationTemplateCards(templates, jobs, scope, query).map((card) => [card.key, card.job?.job_id])
  // The query is trimmed and lowercased, so ` roof ` finds `The Roof`.
  expect(keysOf('all', ' roof ')).toEqual([
    ['new', 'new'],
    [templateId(1), 'job'],
    [templateId(2), undefined],
  ])
  // Only jobs without a template are filtered by the query here. `door` drops `new`, and both
  // templates remain.
  expect(keysOf('all', 'door')).toHaveLength(2)
  // The public scope leaves out the separate jobs, but doesn't filter the templates it was given.
  expect(keysOf('public', '')).toHaveLength(2)
})

// The columns are the state, the subject, the action and whether a message can use the template.
// They are independent: a template whose compilation failed stays selectable as long as it needs
// no conversion, and a job can be ready yet not selectable because of its protocol. An empty
// `uploadName` still counts as an upload, since only `undefined` means none.
test.each<[string, TemplateCardSubject, string | undefined, boolean]>([
  ['uploading', { uploadName: '' }, undefined, false],
  ['stopping', { job: job({ cancel_requested: true }) }, 'cancel-import', false],
  ['pending', { job: job({ stage: 'queued' }) }, 'cancel-import', false],
  ['failed', { job: job({ status: 'failed' }) }, 'retry-import', false],
  ['failed', { item: item({ compilation: { status: 'failed' } }) }, 'retry-compilation', true],
  ['legacy', { item: item({ requires_conversion: true }) }, 'upgrade-template', false],
  ['legacy', { item: item({ authoring_format: 'legacy', scope: 'public' }) }, undefined, false],
  ['publishing', { item: item({ requires_conversion: true, compilation: { status: 'succeeded' } }) }, undefined, false],
  ['ready', { item: item() }, undefined, true],
  ['ready', { job: job({ ...templateReply(1), status: 'succeeded', protocol_version: 'old/1' }) }, undefined, false],
  [
    'ready',
    { job: job({ ...templateReply(1), status: 'succeeded', protocol_version: 'presentation-template-compilation/1' }) },
    undefined,
    true,
  ],
])('knows what is %s, and what can be done about it', (state, subject, action, isSelectable) => {
  expect(templateCardState(subject)).toBe(state)
  expect(templateCardAction(subject, { canUpgrade: true })).toBe(action)
  expect(Boolean(selectableTemplate(subject))).toBe(isSelectable)
})

test('counts pages only where they can be counted', () => {
  const pagesOf = (more: object) => templateProgress({ job: job(more) }).pages
  // More pages verified than there are in total is capped: 12 of 10 becomes 10 of 10.
  expect(pagesOf({ total_pages: 10, verified_pages: 12 })).toEqual({ done: 10, total: 10 })
  // While rendering, the total is known but the count is withheld.
  expect(pagesOf({ total_pages: 10, stage: 'rendering' })).toBeUndefined()
  expect(pagesOf({ total_pages: 0 })).toBeUndefined()
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('keeps answers for a minute, the last used ones of each service, and drops those of one reader', () => {
  const service = {}
  const write = (key: string, reader = 'mara') => cache.write(service, reader, 'jobs', key, { items: [] })
  const has = (key: string, reader = 'mara') => cache.read(service, reader, 'jobs', key) !== undefined
  for (let key = 0; key < 64; key++) write(String(key))
  // This read also marks `0` as recently used, so the 65th answer pushes out `1` instead.
  expect(has('0')).toBe(true)
  write('64')
  expect([has('0'), has('1'), has('64')]).toEqual([true, false, true])
  write('other', 'lin')
  // Drops everything of `mara` and leaves `lin` alone, though both use the same service.
  cache.invalidate(service, 'mara')
  expect([has('0'), has('other', 'lin')]).toEqual([false, true])
  vi.advanceTimersByTime(59_999)
  expect(has('other', 'lin')).toBe(true)
  // Exactly 60,000 ms after the write the answer is gone. The read one millisecond earlier didn't
  // extend its life.
  vi.advanceTimersByTime(1)
  expect(has('other', 'lin')).toBe(false)
})
