import { existsSync } from 'node:fs'
import { readdir, realpath, rm } from 'node:fs/promises'
import path from 'node:path'
import { create, fromBinary } from '@bufbuild/protobuf'
import { RequestedFeaturesSchema, SubmitMessageCommandSchema } from '@quillstead/agent-protocol/runtime'
import { createTurnsByKey } from '@quillstead/desktop-host-storage/turns'
import { unlessAborted } from '@quillstead/desktop-host-storage/unless-aborted'
import type { Conversations } from '../../conversations.ts'
import { DeviceFailure } from '../../failure.ts'
import type { RunSheet } from '../../ledger/run-journal.ts'
import type { RunRow } from '../../ledger/tables/conversations.ts'
import type { SharedProjectRow } from '../../ledger/tables/shared-projects.ts'
import type { RunPlaces } from '../../loop/run-places.ts'
import { CHANGES_FILES } from '../../tools/toolbox.ts'
import { HomeRefusal, type SharedRuns } from '../contract.ts'
import { FolderFailure } from '../disk-work/folder-failure.ts'
import type { SharedProjects } from '../shared-projects.ts'
import type { TreesOnDisk } from '../tree-on-disk.ts'
import { type Publications, takesVersions } from '../versions/publications.ts'
import { type AgentCopy, createAgentCopy } from './agent-copy.ts'

/** The agent's work for members: on a copy of the project's files, and of each project one run at a time. */
export interface SharedWork extends SharedRuns {
  places: RunPlaces
  /** Removes the copies of projects that are not shared any more. */
  tidy(): Promise<void>
}

export interface SharedWorkDependencies {
  conversations: Pick<Conversations, 'store' | 'routes'>
  projects: SharedProjects
  publications: Publications
  trees: TreesOnDisk
  /** Copies lie in there, beside the device's own folder, into which no file tool goes. */
  folder: string
  ownFolder: string
}

export function createSharedWork(dependencies: SharedWorkDependencies): SharedWork {
  const { conversations, projects, publications, trees, folder, ownFolder } = dependencies
  const { store, routes } = conversations
  const inTurn = createTurnsByKey()
  const copies = new Map<string, AgentCopy>()
  /** By the run that works there. */
  const inUse = new Map<string, AgentCopy>()

  const copiesFolder = path.join(folder, 'agent')
  const folderOf = (projectId: string): string => path.join(copiesFolder, projectId)

  /** Asked before each step of a run: what somebody has begun goes on no longer than they may have it done. */
  function projectOf({ workspaceId, runId }: RunSheet): SharedProjectRow {
    const project = workspaceId === null ? undefined : projects.holding(workspaceId)
    if (!project || !takesVersions(project)) {
      throw new DeviceFailure('WORKSPACE_UNAVAILABLE', 'This project is not shared any more')
    }
    const starter = starterOf(runId)
    const member = projects
      .storeOf(project.id)
      .members()
      .find(({ principalId }) => principalId === starter)
    // The owner takes part under another id.
    if (!member || (member.canRead && member.canStartRun)) return project
    throw new DeviceFailure('POLICY_DENIED', 'Whoever has begun this may not have the agent work here any more')
  }

  function starterOf(runId: string): string | undefined {
    const { request } = store.first<Pick<RunRow, 'request'>>('SELECT request FROM run WHERE id = ?', runId)!
    return fromBinary(SubmitMessageCommandSchema, request).participantId?.value
  }

  function copyOf(projectId: string): AgentCopy {
    let copy = copies.get(projectId)
    if (!copy) {
      const kept = projects.storeOf(projectId)
      copy = createAgentCopy({ store, trees, publications, projectId, kept, folder: folderOf(projectId) })
      copies.set(projectId, copy)
    }
    return copy
  }

  /** The next run may come once the answered function is called. */
  async function waitForTurn(projectId: string, signal: AbortSignal): Promise<() => void> {
    const [turn, end] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    void inTurn(projectId, () => {
      turn.resolve()
      return end.promise
    })
    await unlessAborted(signal, turn.promise).catch((error: unknown) => {
      end.resolve()
      throw error
    })
    return end.resolve
  }

  return {
    // What the owner has used last. The home alone says what the agent may do.
    requestFor() {
      const [modelSelection] = routes.usable()
      const requestedFeatures = create(RequestedFeaturesSchema, { reasoningSummary: true })
      return { requestedModelClass: 'chat.balanced', requestedFeatures, modelSelection }
    },

    places: {
      async enter(sheet, signal) {
        const { id } = projectOf(sheet)
        const endTurn = await waitForTurn(id, signal)
        const leave = (): void => {
          inUse.delete(sheet.runId)
          endTurn()
        }
        try {
          const copy = copyOf(id)
          await copy.refresh()
          inUse.set(sheet.runId, copy)
          return leave
        } catch (error) {
          leave()
          throw toldToMembers(error)
        }
      },

      async find(sheet) {
        return {
          workspaceId: sheet.workspaceId!,
          folder: await realpath(folderOf(projectOf(sheet).id)),
          commandPath: '',
          ownFolder: await realpath(ownFolder),
          isShared: true,
        }
      },

      async settle({ runId, toolCalls }) {
        const copy = inUse.get(runId)
        if (!toolCalls.some(({ toolKey }) => CHANGES_FILES.has(toolKey))) return copy?.leave()
        await copy?.publish().catch((error: unknown) => {
          throw toldToMembers(error)
        })
      },
    },

    async tidy() {
      for (const projectId of existsSync(copiesFolder) ? await readdir(copiesFolder) : []) {
        const project = projects.find(projectId)
        if (project && takesVersions(project)) continue
        copies.delete(projectId)
        await rm(folderOf(projectId), { recursive: true, force: true })
      }
    },
  }
}

function toldToMembers(error: unknown): unknown {
  if (error instanceof FolderFailure) return new DeviceFailure('WORKSPACE_UNAVAILABLE', error.message)
  if (!(error instanceof HomeRefusal)) return error
  return new DeviceFailure('WORKSPACE_UNAVAILABLE', 'This project is not shared any more')
}
