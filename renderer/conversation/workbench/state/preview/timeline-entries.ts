import type { translate } from '../../../../shell/text/translate.ts'
import type { ConversationEntry } from '../../../domain/entry.ts'
import { ApprovalId, ArtifactId, RunId } from '../../../domain/identifiers.ts'

export type Translate = typeof translate

export const PREVIEW_BASE_TIME = Date.UTC(2026, 6, 18, 6, 2)

/** What any two entries of a preview have in common. `seconds` counts from the moment that the preview is about. */
export function previewEntry(
  id: string,
  kind: ConversationEntry['kind'],
  seconds: number,
  fields: Partial<ConversationEntry> & { base?: number },
): ConversationEntry {
  const { base = PREVIEW_BASE_TIME, ...others } = fields
  const occurredAt = base + seconds * 1000
  return {
    id,
    kind,
    status: 'completed',
    text: '',
    participantName: 'AI Assistant',
    participantKind: 'agent',
    approvalChoices: [],
    artifacts: [],
    ...(others.runId && { runAttempt: 1 }),
    occurredAt,
    updatedAt: occurredAt,
    ...others,
  }
}

/** An ordinary conversation: a request, a few steps, and what came of them. */
export function buildTimelinePreviewEntries(translate: Translate, withApproval = false): ConversationEntry[] {
  const say = (key: PreviewText) => translate(`desktop.vnext.conversation.preview.${key}`)
  const run = { runId: RunId('preview-run'), runStatus: 'completed' } as const
  const tool = (id: string, seconds: number, call: NonNullable<ConversationEntry['tool']>) =>
    previewEntry(id, 'tool', seconds, { ...run, text: call.summary ?? '', tool: { toolCallId: id, ...call } })

  const entries = [
    previewEntry('preview-user', 'message', -80, {
      text: say('request'),
      participantName: say('user'),
      participantKind: 'user',
    }),
    previewEntry('preview-agent-reasoning', 'reasoning', -70, { ...run, text: say('reasoning') }),
    previewEntry('preview-agent-intro', 'message', -65, { ...run, text: say('response') }),
    tool('preview-tool-read', -60, {
      name: 'read_file',
      summary: say('tool'),
      detail: PRICING_SOURCE,
      resultText: say('toolReadResult'),
      arguments: { path: PRICING_SOURCE },
      duration: 0.214,
    }),
    tool('preview-tool-search', -55, {
      name: 'search_files',
      summary: say('search'),
      detail: say('toolSearchDetail'),
      resultText: say('toolSearchResult'),
      arguments: { query: 'yearlyNote|年付' },
      duration: 0.138,
    }),
    {
      ...tool('preview-tool-diff', -50, {
        name: 'apply_patch',
        summary: say('toolDiffSummary'),
        resultText: say('toolDiffResult'),
        inlineDiff: PRICING_DIFF,
        duration: 0.326,
      }),
      text: PRICING_DIFF,
    },
    tool('preview-tool-faq', -45, {
      name: 'run_tests',
      summary: say('faqChange'),
      resultText: say('toolTestResult'),
      arguments: { command: 'pnpm test pricing faq' },
      duration: 1.842,
    }),
    previewEntry('preview-context-compaction', 'status', -42, {
      ...run,
      contextCompaction: {
        invocationId: 'preview-context-compaction',
        status: 'succeeded',
        loopIteration: 5,
        inputTokensBefore: '32768',
        inputTokensAfter: '8420',
        summarizedRecordCount: '24',
        retainedRecordCount: '7',
      },
    }),
  ]
  const approval = previewEntry('preview-approval', 'approval', -40, {
    ...run,
    runStatus: 'waiting_approval',
    status: 'pending',
    text: say('approval'),
    approvalId: ApprovalId('preview-approval-request'),
    approvalStatus: 'pending',
    approvalResponseMode: 'decision',
    approvalChoices: ['once', 'always', 'deny'],
    approvalExpiresAt: PREVIEW_BASE_TIME + 300_000,
  })
  const delivery = previewEntry('preview-delivery', 'artifact', -30, {
    ...run,
    text: say('delivery'),
    artifacts: [
      {
        id: ArtifactId('preview-artifact'),
        name: say('artifact'),
        mediaType: 'text/markdown',
        availability: 'available',
      },
    ],
  })
  return [...entries, ...(withApproval ? [approval] : []), delivery]
}

type PreviewText =
  | 'user'
  | 'request'
  | 'response'
  | 'reasoning'
  | 'tool'
  | 'toolReadResult'
  | 'search'
  | 'toolSearchDetail'
  | 'toolSearchResult'
  | 'toolDiffSummary'
  | 'toolDiffResult'
  | 'faqChange'
  | 'toolTestResult'
  | 'approval'
  | 'delivery'
  | 'artifact'

const PRICING_SOURCE = 'src/sections/pricing.ts'

const PRICING_DIFF = [
  changedLine(PRICING_SOURCE, "yearlyNote: 'Billed yearly'", "yearlyNote: '€96 a year, billed once'"),
  changedLine('src/sections/faq.ts', "answer: 'A month costs €10.'", "answer: 'A month costs €10, a year €96.'"),
].join('\n')

function changedLine(path: string, before: string, after: string): string {
  return [
    `diff --git a/${path} b/${path}`,
    `--- a/${path}`,
    `+++ b/${path}`,
    '@@ -12 +12 @@',
    `-${before}`,
    `+${after}`,
  ].join('\n')
}
