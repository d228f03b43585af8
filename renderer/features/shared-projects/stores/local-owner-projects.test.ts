/*
 * Tries the match between shared projects and one local folder, first where it holds and then with
 * a single doubt at a time. Homes are given by binding, so the outcome rests on the membership,
 * the home and the number of candidates.
 */
import { expect, test } from 'vitest'
import { projectEntry } from '../project-entry.fixture.ts'
import { matchLocalOwnerProjects } from './local-owner-projects.ts'
import type { ProjectAddress } from './project-addresses.ts'

const HOME = { deviceId: 'device', tenantId: 'tenant', workspaceId: 'house', ownerPrincipalId: 'ann' }
const house: ProjectAddress = {
  ref: { kind: 'local', tenantId: 'tenant', workspaceId: 'house', deviceId: 'device' },
  name: 'House',
  selectionId: 'house-folder',
}
const project = projectEntry(1)
const homes = new Map([
  ['1', HOME],
  ['2', HOME],
  ['3', null],
])

test('a folder is a shared project only beyond doubt', () => {
  const match = (entries = [project], addresses = [house]) => matchLocalOwnerProjects(entries, homes, addresses)
  expect(match()).toEqual(new Map([['house-folder', project]]))
  // Both addresses have the same ref and so the same key. With two selections under one key,
  // neither is picked.
  expect(match([project], [house, { ...house, selectionId: 'copy' }]).size).toBe(0)
  // Two projects with one home claim `house-folder`, so neither gets it. Once the second is
  // revoked it yields no key, and a single claim is left.
  expect(match([project, projectEntry(2)]).size).toBe(0)
  expect(match([project, projectEntry(2, { status: 'revoked' })]).size).toBe(1)

  const { membership } = project
  const strangers = [
    projectEntry(1, { ref: null }),
    projectEntry(3),
    projectEntry(4),
    projectEntry(1, { membership: { ...membership, role: 'collaborator' } }),
    projectEntry(1, { membership: { ...membership, revokedAt: '2026-03-02T09:00:00Z' } }),
    projectEntry(1, { membership: { ...membership, principalId: 'bea' } }),
  ]
  for (const entry of strangers) expect(match([entry]).size).toBe(0)
})
