import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import {
  HostedProductReplySchema,
  type HostedProductRequest,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { DeviceFailure, type FailureCode } from '../../../failure.ts'
import { HomeRefusal, REFUSAL } from '../../contract.ts'

type Operation = Exclude<HostedProductRequest['operation'], { case: undefined }>
type Result = NonNullable<MessageInitShape<typeof HostedProductReplySchema>['result']>
type OperationName = Operation['case']
export type Asked<Name extends OperationName> = Extract<Operation, { case: Name }>['value']
export type Told<Name extends Result['case']> = Extract<Result, { case: Name }>['value']

/** By the names of operations. Refuses by a `HomeRefusal` or a `DeviceFailure`; what is missing isn't available. */
export type ProductAnswers = { [Name in OperationName]?: (value: Asked<Name>) => Result | Promise<Result> }

/** Rejects for what isn't a request. */
export async function answerProductRequest(
  answers: ProductAnswers,
  record: Uint8Array,
  onUnexpected?: (error: unknown) => void,
): Promise<Uint8Array> {
  codec.validateHostedProductRequest(record)
  const { requestId, operation } = fromBinary(HostedProductRequestSchema, record)
  const answer = answers[operation.case!] as ((value: unknown) => Result | Promise<Result>) | undefined
  let result: Result
  try {
    if (!answer) throw new HomeRefusal(REFUSAL.notAvailable)
    result = await answer(operation.value)
  } catch (error) {
    result = { case: 'failure', value: { code: refusalCode(error, onUnexpected) } }
  }
  return toBinary(HostedProductReplySchema, create(HostedProductReplySchema, { requestId, result }))
}

/** Why the home doesn't do something. Members learn nothing more about the device. */
export function refusalCode(error: unknown, onUnexpected?: (error: unknown) => void): number {
  if (error instanceof HomeRefusal) return error.code
  if (error instanceof DeviceFailure) return CODES.get(error.code) ?? REFUSAL.invalid
  onUnexpected?.(error)
  return REFUSAL.notAvailable
}

const CODES: ReadonlyMap<FailureCode, number> = new Map([
  ['CAPABILITY_UNAVAILABLE', REFUSAL.notAvailable],
  ['WORKSPACE_UNAVAILABLE', REFUSAL.notAvailable],
  ['POLICY_DENIED', REFUSAL.notAllowed],
  ['PARTICIPANT_NOT_AUTHORIZED', REFUSAL.notAllowed],
  ['QUOTA_EXCEEDED', REFUSAL.tooMuch],
  ['IDEMPOTENCY_CONFLICT', REFUSAL.changed],
  ['CONVERSATION_ARCHIVED', REFUSAL.changed],
  ['CONVERSATION_EPOCH_STALE', REFUSAL.changed],
  ['CONVERSATION_SEQ_CONFLICT', REFUSAL.changed],
  ['RUN_TERMINAL', REFUSAL.changed],
  ['RUN_TRANSITION_INVALID', REFUSAL.changed],
  ['INTERACTION_EXPIRED', REFUSAL.changed],
  ['INTERACTION_NOT_PENDING', REFUSAL.changed],
  ['RUNTIME_PRECONDITION_FAILED', REFUSAL.changed],
  ['RUNTIME_CONFLICT', REFUSAL.changed],
])
