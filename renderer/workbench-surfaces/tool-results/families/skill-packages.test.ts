/*
 * Checks that drafts of skills are read from tool results in several wrappings, and that the
 * timeline keeps one draft for each skill. The same raw draft serves both tests, with single
 * members replaced where a case needs it.
 */
import { expect, test } from 'vitest'
import { anEntry } from '../../../conversation/projections/entry.fixture.ts'
import type { JsonValue } from '../../../conversation/domain/snapshot.ts'
import { aCall } from '../tool-call.fixture.ts'
import { latestSkillPackagePreviews, parseSkillPackagePreview, skillPackagePreviewToolIds } from './skill-packages.ts'

/**
 * The loose values are deliberate: the text 3 must become the number 3, the length -1 must become
 * 0, and the resource without a path must vanish.
 */
const draft = {
  preview_id: 'p1',
  identity_key: 'tax',
  revision: '3',
  status: 'ready',
  resources: [{ path: 'SKILL.md', byte_length: -1 }, {}],
}

test('a draft is read from whatever wraps it', () => {
  const preview = {
    previewId: 'p1',
    identityKey: 'tax',
    revision: 3,
    status: 'ready',
    validationPassed: false,
    resources: [{ path: 'SKILL.md', mediaType: 'application/octet-stream', byteLength: 0, sha256: '', role: 'other' }],
  }
  const parse = (result: unknown, name = 'create_skill_package_preview') =>
    parseSkillPackagePreview(aCall(name, { result }))
  // In the fourth wrapping the draft under result.data must win over the unrelated record under
  // data.
  for (const result of [
    draft,
    { data: draft },
    { result: draft },
    { result: { data: draft }, data: { a: 1 } },
    JSON.stringify(draft),
  ]) {
    expect(parse(result)).toEqual(preview)
  }
  // Only the boolean true counts as passed, so the text 'true' still gives false.
  expect(parse({ ...draft, validation_passed: 'true' })).toEqual(preview)
  // Each case spoils one required member, which must void the whole draft. The word constructor
  // would be found by a careless lookup in a plain object.
  for (const odd of [{ revision: 0 }, { revision: [[1]] }, { status: 'constructor' }, { preview_id: 1 }]) {
    expect(parse({ ...draft, ...odd })).toBeUndefined()
  }
  expect(parse(draft, 'create_skill_package_preview@2')).toBeUndefined()
})

test('the timeline shows the latest draft of each skill, once its response is finished', () => {
  const draftBy = (id: string, identity_key: string) => {
    const result: JsonValue = { ...draft, identity_key, resources: [] }
    return anEntry(id, { kind: 'tool', tool: { name: 'update_skill_package_preview', result } })
  }
  // Draft c replaces a but keeps its first place, and d is ignored because its response still
  // runs, so b stays the latest for garden.
  const entries = [
    anEntry('one', { blocks: [draftBy('a', 'tax'), anEntry('text'), draftBy('b', 'garden')] }),
    draftBy('c', 'tax'),
    anEntry('two', { runStatus: 'running', blocks: [draftBy('d', 'garden')] }),
  ]
  expect(skillPackagePreviewToolIds(entries)).toEqual(['c', 'b'])
  expect(latestSkillPackagePreviews(entries).map(({ responseId }) => responseId)).toEqual(['c', 'one'])
})
