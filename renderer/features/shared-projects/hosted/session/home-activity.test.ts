/*
 * A scripted home answers for whatever projects a request names, so these tests can follow how
 * entries are split, ordered and checked. Projects are made from a number, and project 0 is the
 * one whose connection asks. Refusals show code 1, and for bad entries also that no request went
 * out.
 */
import { create } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { id, SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { type HomeActivityAccess, readHomeActivity } from './home-activity.ts'
import { scriptedHome } from '../lanes/product-requests.fixture.ts'

const scopeOf = (number: number, changes = {}) =>
  create(ProjectWorkspaceScopeSchema, {
    ...SAMPLE_SCOPE,
    projectId: id(1000 + number),
    workspaceId: id(2000 + number),
    ...changes,
  })
const accessTo = (number: number, changes = {}): HomeActivityAccess => ({
  scope: scopeOf(number),
  accessProof: new Uint8Array(1000).fill(number + 1),
  ...changes,
})
const OWN = scopeOf(0)

function openHome(changes: (number: number) => object = () => ({})) {
  const home = scriptedHome((operation) => {
    const { projects } = (operation as Extract<typeof operation, { case: 'homeActivity' }>).value
    const answers = projects.map(({ scope }, index) => {
      // The unread count is read off the workspace id, so a result shows which project it belongs
      // to.
      const summary = { workspaceId: scope!.workspaceId, unread: BigInt(scope!.workspaceId!.value.slice(-2)) }
      // The changes come last and can therefore replace the right scope by a wrong one.
      return { scope, activity: { summary, contextRevision: 1n }, ...changes(index) }
    })
    return { case: 'homeActivity', value: { projects: answers } }
  })
  return { ...home, read: (entries: HomeActivityAccess[]) => readHomeActivity(home.requests, OWN, entries) }
}

test('projects that do not fit into one request come in several, each led by the one that asks', async () => {
  const home = openHome()
  // Counts down from 59 to 0, so the asking project is the last entry and yet must lead both
  // requests.
  const numbers = Array.from({ length: 60 }, (_, index) => 59 - index)
  const activities = await home.read(numbers.map((number) => accessTo(number)))
  expect(activities.map(({ summary }) => Number(summary.unread))).toEqual(numbers)
  // Sixty proofs make 60,000 bytes, and the asking project's is sent twice, which brings the two
  // requests to 61,000 bytes of proofs.
  expect(home.asked).toHaveLength(2)
  for (const { value } of home.asked) {
    expect((value as { projects: HomeActivityAccess[] }).projects[0]!.scope!.projectId).toEqual(OWN.projectId)
  }
})

// Every list but the one that lacks it includes project 0, so that the named fault is what gets
// refused. The last proof has 45,056 bytes.
test.each<[string, HomeActivityAccess[]]>([
  ['too many projects', Array.from({ length: 101 }, (_, index) => accessTo(index))],
  ['the same project twice', [accessTo(0), accessTo(1), accessTo(1)]],
  ['a project of another home', [accessTo(0), accessTo(1, { scope: scopeOf(1, { home: { deviceId: id(9) } }) })]],
  ['no project of this connection', [accessTo(1)]],
  ['no proof', [accessTo(0, { accessProof: new Uint8Array() })]],
  ['a proof that fits into no request', [accessTo(0), accessTo(1, { accessProof: new Uint8Array(44 * 1024) })]],
])('%s: nothing is asked', async (_name, entries) => {
  const home = openHome()
  await expect(home.read(entries)).rejects.toMatchObject({ code: 1 })
  expect(home.asked).toEqual([])
})

test('an answer about another project counts as none', async () => {
  // With two projects, index 0 is answered with the scope of 1 and index 1 with that of 0. The
  // count is right, so only the comparison of scopes can notice.
  const swapped = openHome((index) => ({ scope: scopeOf(1 - index) }))
  await expect(swapped.read([accessTo(0), accessTo(1)])).rejects.toMatchObject({ code: 1 })
})
