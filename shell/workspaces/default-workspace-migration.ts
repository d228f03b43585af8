/*
 * Gathers the folders in which an earlier default workspace may lie, hands them to the domain's
 * one-time move, then settles the default's place for this start. The move comes first because it
 * compares the stored path with those folders, and placing the default may change that path.
 */
import path from 'node:path'
import { stopwatch } from '../tracing/timing.ts'
import type { DefaultWorkspaceMove } from './default-workspace-move.ts'
import type { QuillsteadWorkspaceDomain } from './quillstead-workspace-domain.ts'

/**
 * The start-up phase that looks for a default workspace in the places of earlier releases, and has it lie where the user
 * wants it.
 */
export async function migrateDefaultWorkspaceForStartup({
  quillsteadWorkspaceDomain,
  logger,
  runtimeEnv,
}: {
  quillsteadWorkspaceDomain: Pick<
    QuillsteadWorkspaceDomain,
    'migrateDefaultWorkspaceIfNeeded' | 'placeDefaultWorkspace'
  >
  logger: Pick<Console, 'info'>
  runtimeEnv: {
    workspaceRoot: string
    isWorkspaceRootChosen: boolean
    userDataRoot: string
    legacyWorkspaceRoots: readonly string[]
    legacyUserDataRoots: readonly string[]
  }
}): Promise<{ workspaceMigrationResult: DefaultWorkspaceMove }> {
  const elapsed = stopwatch()
  const { workspaceRoot, userDataRoot, legacyWorkspaceRoots, legacyUserDataRoots } = runtimeEnv
  // A user data root `/data` adds `/data/workspace`. The set drops places that are named twice.
  const legacyRoots = new Set([
    ...legacyWorkspaceRoots,
    ...[userDataRoot, ...legacyUserDataRoots].map((root) => path.join(root, 'workspace')),
  ])
  // The folder that is wanted now is no place to move out of.
  legacyRoots.delete(workspaceRoot)
  const workspaceMigrationResult = await quillsteadWorkspaceDomain.migrateDefaultWorkspaceIfNeeded({
    legacyWorkspaceRoots: [...legacyRoots],
  })
  // With `null` the default goes back to a place it left at an earlier start, if one was noted.
  await quillsteadWorkspaceDomain.placeDefaultWorkspace(runtimeEnv.isWorkspaceRootChosen ? workspaceRoot : null)
  logger.info('[startup] Quillstead default workspace migration checked', {
    elapsedMs: elapsed(),
    ...workspaceMigrationResult,
  })
  return { workspaceMigrationResult }
}
