import type { ContentRef } from '@quillstead/types/product-record'
import type { ProductProjection } from '@quillstead/types/projection'

/** The content that a page needs to show a projection, in the order in which a bootstrap carries it. */
export function projectionHydrationContentRefs(projection: ProductProjection): ContentRef[] {
  return [
    ...projection.messages.flatMap((message) => [
      message.content_ref,
      ...message.reasoning_summaries.map((summary) => summary.content_ref),
      message.imported_projection_ref,
    ]),
    ...projection.activities.flatMap((activity) => [
      activity.delegation_origin?.objective_ref,
      activity.coordination_origin?.payload_ref,
    ]),
    ...projection.tool_timeline.flatMap((invocation) => [invocation.request_ref, invocation.result_ref]),
    ...projection.pending_interactions.map((interaction) => interaction.prompt_ref),
    ...projection.stream_outputs.map((output) => output.content_ref),
  ].filter((reference) => reference !== undefined)
}
