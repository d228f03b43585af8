import { expect, it, test } from 'vitest'
import { parseProjectTaskTarget } from './project-task-target.ts'

const target = {
  project_id: '018f3c5e-7b1a-0c2d-03e4-0123456789ab',
  work_item_id: '018f3c5e-7b1a-4c2d-b3e4-0123456789ab',
  project_revision: '1',
  work_item_revision: '18446744073709551615',
  controller_conversation_id: '018f3c5e-7b1a-4c2d-b3e4-0123456789ac',
  controller_fencing_token: '3',
}

it('gives an immutable target', () => {
  const parsed = parseProjectTaskTarget({ ...target, assignment_epoch: '2' })
  expect(parsed).toStrictEqual({ ...target, assignment_epoch: '2' })
  expect(parsed).toSatisfy(Object.isFrozen)
  expect(parseProjectTaskTarget(target)).toStrictEqual(target)
  expect(parseProjectTaskTarget(undefined)).toBeUndefined()
})

it('refuses what is no record', () => {
  for (const value of [null, [], 'target']) {
    expect(() => parseProjectTaskTarget(value)).toThrow(new Error('Invalid project task target'))
  }
})

test.each([
  [{ title: 'Pack', project_id: '' }, 'target fields'],
  [{ project_id: '018F3c5e-7b1a-4c2d-b3e4-0123456789ab', project_revision: '0' }, 'identity'],
  [{ work_item_id: '00000000-0000-0000-0000-000000000000' }, 'identity'],
  [{ controller_conversation_id: undefined }, 'identity'],
  [{ controller_fencing_token: '0' }, 'version'],
  [{ controller_fencing_token: '01' }, 'version'],
  [{ controller_fencing_token: '1'.repeat(21) }, 'version'],
  [{ controller_fencing_token: '18446744073709551616' }, 'version'],
  [{ work_item_revision: 5 }, 'version'],
  [{ assignment_epoch: '' }, 'version'],
])('refuses %o', (part, what) => {
  expect(() => parseProjectTaskTarget({ ...target, ...part })).toThrow(new Error(`Invalid project task ${what}`))
})
