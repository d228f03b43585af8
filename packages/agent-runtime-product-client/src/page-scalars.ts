/** The rules for single fields, for features of the page that read replies of their own. Comes without the schemas. */
export {
  AgentRuntimeProductProtocolError,
  contentRef,
  decimal,
  digest,
  id,
  invalid,
  nonEmpty,
  optionalId,
  optionalTimestamp,
  optionalUuid,
  positive,
  required,
  timestamp,
  uuid,
} from './scalars.ts'
