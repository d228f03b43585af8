/*
 * Builds the services that conversation screens need from the application and provides them as one
 * context. Screens call them through that context instead of importing the bridge, settings or
 * diagnostics themselves.
 */
import { invokeDesktopCommand } from '../bridge/desktop-bridge.ts'
import { openLocalPathInSystem, revealLocalFileInManager } from '../bridge/local-files.ts'
import type { MarkdownPlatformActions } from '../markdown/surface-types.ts'
import { provideConversationUiContext } from '../state/conversation-ui-context.ts'
import { acquireNativeSurfaceHold } from '../state/native-surface-holds.ts'
import { openSettingsSection } from '../state/settings-navigation.ts'
import { openExternalUrl } from '../support/external-link.ts'
import { createAttachmentPreviews, type AttachmentPreviews } from './attachment-previews.ts'
import {
  measureFirstTexts,
  recordMarkdownCommit,
  recordTimelineCommit,
  type MarkdownCommit,
  type TimelineCommitSample,
} from './conversation-measurements.ts'
import { modelCatalog, presentationTemplates, skills, taskHub } from './neighbours.ts'
import { createReasoningDisplayPreference } from './reasoning-display.ts'

/**
 * Adds these members to the context's own interface. They are optional, so whoever reads them has
 * to allow for their absence.
 */
declare module '../state/conversation-ui-context.ts' {
  interface ConversationUiContext {
    attachmentPreviews?: AttachmentPreviews
    markdown?: { platformActions: MarkdownPlatformActions; recordCommit(commit: MarkdownCommit): void }
    diagnostics?: { recordTimelineCommit(sample: TimelineCommitSample): void }
    modelCatalog?: typeof modelCatalog
    presentationTemplates?: typeof presentationTemplates
    skills?: typeof skills
    taskHub?: typeof taskHub
  }
}

/** Gives the conversation screens what they take from the application. Call it while the root component is set up. */
export function installConversationUiServices(): void {
  // Gives the latency sampler its clock and recorder before any screen can report a commit to it.
  measureFirstTexts()
  // The preview store is created once per installation, so screens under this context share its
  // addresses and its limit on unused ones. The content's bytes are copied into a `Uint8Array`,
  // from which the store makes a blob.
  provideConversationUiContext({
    attachmentPreviews: createAttachmentPreviews(async (reference, conversationId) =>
      Uint8Array.from(await invokeDesktopCommand('agent_runtime_product_read_content', { reference, conversationId })),
    ),
    clipboard: { writeText },
    reasoningDisplay: createReasoningDisplayPreference(localStorage),
    overlay: { acquire: acquireNativeSurfaceHold },
    markdown: {
      platformActions: { openLocalPathInSystem, revealLocalFileInManager, openExternalUrl },
      recordCommit: recordMarkdownCommit,
    },
    diagnostics: { recordTimelineCommit },
    modelCatalog,
    presentationTemplates,
    skills,
    taskHub,
    openModelProviderSettings: () => void openSettingsSection('models', 'first-model'),
  })
}

async function writeText(text: string): Promise<void> {
  // Absent where the page isn't served securely.
  const clipboard = navigator.clipboard as Clipboard | undefined
  // As the function is async, this reaches the caller as a rejection, just like a write that the
  // browser refuses.
  if (!clipboard) throw new Error('Clipboard API is unavailable')
  await clipboard.writeText(text)
}
