/*
 * Turns presses in a conversation into openings of panels, pages, images or addresses. Each
 * listener starts its opening and returns at once, and a failure is told to the user later.
 * Targets of tool calls are sorted by artifact first and by kind after that, while artifacts and
 * attachments lead to the files panel where a path or file reference can be had.
 */
import type { Router } from 'vue-router'
import { buildAttachmentFileReference } from '../../../shell/bridge/file-reference.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { openExternalUrl } from '../../../shell/support/external-link.ts'
import { translate } from '../../../shell/text/translate.ts'
import { isSurfaceKind } from '../../../workbench-surfaces/surfaces/surface-kinds.ts'
import type { SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'
import type { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import type { useSurfaceContent } from '../../../workbench-surfaces/surfaces/use-surface-content.ts'
import type { ToolSurfaceTarget } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import type { TimelineAttachment } from '../../domain/snapshot.ts'
import type { TimelineBlockListeners, TimelineImageRequest } from '../timeline/timeline-events.ts'
import { workspacePathOf } from './workspace-sources.ts'

export interface SurfaceOpeningInputs {
  /**
   * Asked for at each press, so the listeners needn't be built again when the conversation or its
   * workspace changes.
   */
  conversationId: () => string
  /** Where a file that was delivered lies. Of a copy, where its original is, while that is there. */
  sourceOf: (artifactId: string) => string | undefined
  workspacePath: () => string
  surfaces: ReturnType<typeof useConversationSurfaces>
  content: Pick<ReturnType<typeof useSurfaceContent>, 'openDiff' | 'openBrowserUrl'>
  canShow: (kind: SurfaceKind) => boolean
  openImage: (request: TimelineImageRequest) => Promise<void>
  openActivity: (activityId: string) => Promise<void>
  openTaskSource: (taskId: string) => Promise<void>
  router: Pick<Router, 'push'>
}

/** What the things in a conversation open when they are pressed, in the timeline as in the panels beside it. */
export function surfaceOpenings(inputs: SurfaceOpeningInputs): TimelineBlockListeners {
  const { conversationId, sourceOf, workspacePath, surfaces, content, canShow, openImage, openActivity } = inputs
  // Called apart from `surfaces` from here on, so it must not depend on `this`.
  const { openSurface } = surfaces

  function openArtifact(id: string): Promise<void> {
    // A path comes out only for a source within the workspace: /home/ann/docs/a.txt under
    // /home/ann becomes docs/a.txt.
    const path = workspacePathOf(sourceOf(id), workspacePath())
    if (path) return openSurface('files', path)
    // Without a panel of its own it is found among the results of the conversation.
    return canShow('artifact') ? openSurface('artifact', id) : openSurface('files')
  }

  async function openAttachment({ messageId, contentRef }: TimelineAttachment): Promise<void> {
    // Both parts are needed to name the file. If either is missing, `file` is falsy, no reference
    // is built, and the warning below is reached.
    const file = messageId && contentRef && { messageId, contentRef }
    const requestedFileRef = file && buildAttachmentFileReference(conversationId(), file)
    if (requestedFileRef) return openSurface('files', undefined, { requestedFileRef })
    clientFeedback.warning(translate('desktop.vnext.conversation.timeline.attachmentNotReady'))
  }

  async function openTarget(target: ToolSurfaceTarget): Promise<void> {
    const { kind, artifactId, path, line, resourceId, resultItemKey } = target
    // Comes before the kinds, so a target with an artifact id opens as that artifact whatever its
    // kind says.
    if (artifactId) return openArtifact(artifactId)
    if (kind === 'presentation' || kind === 'video' || kind === 'files') {
      // Without a line the options stay empty, so the panel isn't asked to go to one.
      return openSurface('files', path, line ? { requestedLine: line } : {})
    }
    if (kind === 'image') return openImage({ kind: 'source', src: path ?? resourceId ?? '' })
    // A diff without a resource id goes on to the general case below.
    if (kind === 'diff' && resourceId) return content.openDiff({ id: resourceId })
    // A kind that has no panel is passed over without a word.
    if (isSurfaceKind(kind)) await openSurface(kind, resourceId, resultItemKey ? { payload: { resultItemKey } } : {})
  }

  async function openSubagent(selection: { activityId: string; selectedId: string }): Promise<void> {
    // The selection is written to the view state of the active panel, so the panel has to be open
    // first.
    await openSurface('subagent', selection.activityId)
    const { active, runtime } = surfaces
    // Another panel may have become active during the wait, and its view state must not get this
    // selection.
    if (active.value?.kind === 'subagent') runtime.updateViewState({ selectedId: selection.selectedId })
  }

  return {
    // Encoding keeps the id within one segment of the path: a/b becomes a%2Fb.
    openConversation: (id) => follow(inputs.router.push(`/workbench/conversations/${encodeURIComponent(id)}`)),
    openExternalUrl: (url) => follow(canShow('browser') ? content.openBrowserUrl(url) : openExternalUrl(url)),
    openSurface: (target) => follow(openTarget(target)),
    // Doesn't go through `follow`, as its failure has a fixed text in place of the error's own.
    openTaskSource(taskId) {
      const content = translate('desktop.taskHub.external.failed')
      inputs.openTaskSource(taskId).catch(() => clientFeedback.toast({ level: 'error', content }))
    },
    openActivity: (id) => follow(openActivity(id)),
    openArtifact: ({ id }) => follow(openArtifact(id)),
    openAttachment: (attachment) => follow(openAttachment(attachment)),
    openDiff: (step) => follow(content.openDiff(step)),
    openImage: (request) => follow(openImage(request)),
    openSubagent: (selection) => follow(openSubagent(selection)),
  }
}

/**
 * Returns nothing, so a caller can't wait for the opening. The catch keeps a rejection from going
 * unhandled.
 */
function follow(opening: Promise<unknown>): void {
  opening.catch((error: unknown) => clientFeedback.error(error))
}
