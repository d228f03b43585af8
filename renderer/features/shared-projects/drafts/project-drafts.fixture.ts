/*
 * Stands in for the drafts of projects with one state for every project id and a fixed list of
 * projects left; nothing is loaded or saved, so `isBehind` stays false.
 */
import { SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import type { KnownProject } from './draft-shelf.ts'
import type { ProjectDrafts } from './project-drafts.ts'

/** Drafts that nobody keeps. The state belongs to all projects. */
export function sampleDrafts(state = new SharedProjectViewState(), left: readonly KnownProject[] = []): ProjectDrafts {
  return {
    open: async () => state,
    know() {},
    find: async (projectId) => left.find((project) => project.projectId === projectId),
    left: async () => left,
    isBehind: () => false,
    flush() {},
  }
}
