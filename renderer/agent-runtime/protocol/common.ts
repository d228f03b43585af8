/** What every feature needs that speaks the agent protocol itself. Encoding comes with the runtime's schemas. */
export { create, fromBinary } from '@bufbuild/protobuf'
export { fileDesc, messageDesc } from '@bufbuild/protobuf/codegenv2'
export { file_google_protobuf_timestamp } from '@bufbuild/protobuf/wkt'
export * from '@quillstead/agent-protocol/channel_common'
export * from '@quillstead/agent-protocol/common'
export * from '@quillstead/agent-protocol/managed_component'
