/**
 * Texts that name the parts of a conversation, each a type of its own, so that a run's name can't stand where an
 * activity's is expected. Whoever makes one has trimmed the text.
 */
declare const named: unique symbol
type Named<Kind extends string> = string & { readonly [named]: Kind }

export type ConversationId = Named<'conversation'>
export type ParticipantId = Named<'participant'>
export type ActivityId = Named<'activity'>
export type RunId = Named<'run'>
export type ApprovalId = Named<'approval'>
export type ArtifactId = Named<'artifact'>
export type TimelineItemId = Named<'timeline-item'>
export type ConversationEventId = Named<'event'>
export type ConversationCommandId = Named<'command'>
export type InteractionRequestId = Named<'interaction-request'>

export const ConversationId = (text: string) => identifier<ConversationId>(text)
export const ParticipantId = (text: string) => identifier<ParticipantId>(text)
export const ActivityId = (text: string) => identifier<ActivityId>(text)
export const RunId = (text: string) => identifier<RunId>(text)
export const ApprovalId = (text: string) => identifier<ApprovalId>(text)
export const ArtifactId = (text: string) => identifier<ArtifactId>(text)
export const TimelineItemId = (text: string) => identifier<TimelineItemId>(text)
export const ConversationEventId = (text: string) => identifier<ConversationEventId>(text)
export const ConversationCommandId = (text: string) => identifier<ConversationCommandId>(text)
export const InteractionRequestId = (text: string) => identifier<InteractionRequestId>(text)

function identifier<Identifier extends string>(text: string): Identifier {
  if (text === '') throw new Error('An identifier cannot be empty')
  return text as Identifier
}
