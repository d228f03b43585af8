/*
 * Turns the views of an answer's parts into the items that are drawn. Thoughts are grouped first;
 * then one pass collects neighbouring steps in a run, which is closed by anything that isn't a
 * step and around steps that stand alone. Once the answer is settled, cards for skill drafts are
 * added at the end, while the steps they come from stay where they are. Order is kept throughout,
 * since numbers and groups depend on it.
 */
import { parseSkillPackagePreview } from '../../../workbench-surfaces/tool-results/families/skill-packages.ts'
import { type ConversationEntry, lastingIdOf } from '../../domain/entry.ts'
import type { ToolSequenceBlock } from '../tool-items/tool-sequence-block.ts'
import type { TimelineBlockView } from './block-view.ts'

/** A step in its run of steps. */
export interface ToolStep extends ToolSequenceBlock {
  readonly entry: ConversationEntry
  readonly view: TimelineBlockView
}

export type TimelineEntryRenderItem =
  | {
      readonly kind: 'block'
      readonly id: string
      readonly block: TimelineBlockView
      readonly isSkillPackage?: boolean
    }
  | { readonly kind: 'tool-sequence'; readonly id: string; readonly blocks: readonly [ToolStep, ...ToolStep[]] }
  | { readonly kind: 'reasoning-sequence'; readonly id: string; readonly blocks: readonly TimelineBlockView[] }

export interface RenderItemOptions {
  /** Nothing of it changes any more. */
  readonly settled: boolean
  /** How many steps of the row come before these parts. */
  readonly toolStepOffset: number
  /** Of the only step of its row. */
  readonly stepNumber?: number | undefined
  /**
   * Undefined lets every draft through, an empty list none.
   */
  readonly presentedSkillPackageToolIds?: readonly string[] | undefined
}

/** Puts thoughts together, and steps. Drafts of skills come last. */
export function buildRenderItems(
  views: readonly TimelineBlockView[],
  options: RenderItemOptions,
): TimelineEntryRenderItem[] {
  const items: TimelineEntryRenderItem[] = []
  let run: ToolStep[] = []
  let stepNumber = options.toolStepOffset

  // Does nothing when the run is empty, so it may be called twice in a row. The id comes from the
  // first step and therefore stays the same while steps are added behind it.
  function closeRun(): void {
    const [first, ...others] = run
    if (first) items.push({ kind: 'tool-sequence', id: `tool-sequence:${first.id}`, blocks: [first, ...others] })
    run = []
  }

  for (const item of groupReasoningSequences(views, ({ entry }) => entry)) {
    if (item.kind === 'reasoning-sequence') {
      closeRun()
      items.push(item)
      continue
    }
    const { block } = item
    // Counted before the check for a tool item, so a step without one still uses up a number. With
    // an offset of 6 and the second of three steps lacking its item, the others are 7 and 9.
    if (block.entry.kind === 'tool') stepNumber++
    if (!block.toolItem) {
      closeRun()
      items.push(item)
      continue
    }
    // Closing before and after the step leaves it as the only one in its sequence.
    if (block.standsAlone) closeRun()
    const { entry, toolItem } = block
    run.push({ id: lastingIdOf(entry), entry, toolItem, view: block, toolStepNumber: options.stepNumber ?? stepNumber })
    if (block.standsAlone) closeRun()
  }
  closeRun()
  return options.settled ? [...items, ...skillPackageItems(views, options)] : items
}

/** Thoughts of one run and one agent that follow each other are one. */
export function groupReasoningSequences<Block>(
  blocks: readonly Block[],
  entryOf: (block: Block) => ConversationEntry,
): Array<
  { kind: 'block'; id: string; block: Block } | { kind: 'reasoning-sequence'; id: string; blocks: [Block, ...Block[]] }
> {
  const items: ReturnType<typeof groupReasoningSequences<Block>> = []
  for (const block of blocks) {
    const { id, kind, runId, participantId } = entryOf(block)
    // Only the last item can take another thought, so anything in between starts a new sequence.
    const open = items.at(-1)
    if (kind !== 'reasoning') items.push({ kind: 'block', id, block })
    else if (open?.kind === 'reasoning-sequence' && isOfSame(entryOf(open.blocks[0]), runId, participantId)) {
      open.blocks.push(block)
    } else items.push({ kind: 'reasoning-sequence', id: `reasoning-sequence:${id}`, blocks: [block] })
  }
  return items
}

/**
 * Comparing with the first is enough, as every later thought was let in by the same test. Two
 * missing ids count as equal.
 */
function isOfSame(first: ConversationEntry, runId: unknown, participantId: unknown): boolean {
  return first.runId === runId && first.participantId === participantId
}

/** One card for each skill: the latest draft, where the first one stood. */
function skillPackageItems(
  views: readonly TimelineBlockView[],
  { presentedSkillPackageToolIds }: RenderItemOptions,
): TimelineEntryRenderItem[] {
  // A Map keeps a key where it was first set, even when its value is replaced: drafts A1, B1, A2
  // give A2, B1.
  const latest = new Map<string, TimelineBlockView>()
  for (const view of views) {
    if (!view.skillPackageTool || !view.toolItem) continue
    if (presentedSkillPackageToolIds && !presentedSkillPackageToolIds.includes(view.entry.id)) continue
    const preview = parseSkillPackagePreview(view.toolItem)
    // A draft that yields no preview is passed over, and an earlier one of the same skill stays.
    if (preview) latest.set(preview.identityKey, view)
  }
  return [...latest.values()].map((block) => {
    return { kind: 'block', id: `skill-package:${block.entry.id}`, block, isSkillPackage: true }
  })
}
