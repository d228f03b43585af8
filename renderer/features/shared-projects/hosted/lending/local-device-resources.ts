/*
 * Asks the device, through one execute function, to list, take back, pause and resume what it
 * lends, and for an open project also to lend more. Each call goes through `ask`, which accepts
 * only the expected kind of answer, and the answer is then checked before it is returned. Lending
 * takes two steps in a fixed order: `prepare` yields a review to read, and `confirm` takes that
 * same review. Both look before and after the request whether the project is still current, since
 * it may change while the device answers.
 */
import { type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import type { DeviceResourceKind } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  type LocalDeviceInteractionStatus,
  LocalDeviceResourceReviewSchema,
} from '@quillstead/agent-protocol/local_device_resource'
import type {
  LocalHostedDeviceResourceCommandSchema,
  LocalHostedDeviceResourceResult,
} from '@quillstead/agent-protocol/local_hosted_client'
import {
  checkInteraction,
  type DeviceResourceGrant,
  type DeviceResourceReview,
  MAX_GRANT_MS,
  MAX_PAUSE_REVISION,
  operationsOf,
  readResourceGrant,
  readResourceReview,
} from './device-resource-reviews.ts'
import { ensureGrant, type GrantedProject } from '../copies/grant-checks.ts'
import type { ExecuteHostedAction } from '../session/local-hosted-bridge.ts'
import { requireIdentifier } from '../require-identifier.ts'

export type { DeviceResourceGrant, DeviceResourceReview } from './device-resource-reviews.ts'

export interface DeviceResourceHistory {
  /** In the order of their ids. */
  readonly entries: readonly DeviceResourceGrant[]
  /** Where the next page begins. */
  readonly nextAfter?: string
}

type Operation = NonNullable<MessageInitShape<typeof LocalHostedDeviceResourceCommandSchema>['operation']>
/**
 * Maps each result case to the type of its value, so that the name given to `ask` decides the type
 * it returns.
 */
type Results = {
  [Result in LocalHostedDeviceResourceResult['result'] as NonNullable<Result['case']>]: Result['value']
}

const MAX_HISTORY_ENTRIES = 50

/** What this device lends to shared projects: the member sees all of it, and takes back what they want. */
export class LocalDeviceResources {
  readonly #execute: ExecuteHostedAction

  constructor(execute: ExecuteHostedAction) {
    this.#execute = execute
  }

  /**
   * Reads one page. To go on, the caller passes the `nextAfter` of one page as `after` of the
   * next.
   */
  async history(after?: string): Promise<DeviceResourceHistory> {
    const value = after === undefined ? {} : { after: { value: requireIdentifier(after) } }
    const { entries: sent, nextAfter } = await this.ask({ case: 'history', value }, 'history')
    ensureGrant(sent.length <= MAX_HISTORY_ENTRIES)
    const entries = sent.map(readResourceGrant)
    // `after` stands in front of the received ids, so one comparison covers both the order and the
    // start of the page. After 'b', the ids 'c', 'd' pass, while a repeated 'b' fails because 'b'
    // > 'b' is false.
    const ids = [after ?? '', ...entries.map(({ grantId }) => grantId)]
    ensureGrant(ids.every((id, index) => index === 0 || id > ids[index - 1]!))
    if (!nextAfter) return { entries }
    // The next page must begin behind the last entry of this one. An empty page may not name a
    // next one, so a caller that follows the pages cannot be kept going round.
    ensureGrant(entries.length > 0 && nextAfter.value === ids.at(-1))
    return { entries, nextAfter: nextAfter.value }
  }

  /**
   * The answer must be about this very grant and carry a revocation time, so a grant that is still
   * in force is not taken for success.
   */
  async revoke(grantId: string): Promise<DeviceResourceGrant> {
    const grant = readResourceGrant(await this.ask({ case: 'revoke', value: idOf(grantId) }, 'status'))
    ensureGrant(grant.grantId === grantId && grant.revokedAtMs !== undefined)
    return grant
  }

  async interactionStatus(grantId: string): Promise<LocalDeviceInteractionStatus> {
    const operation = { case: 'interactionStatus', value: idOf(grantId) } as const
    return checkInteraction(await this.ask(operation, 'interactionStatus'), grantId)
  }

  /** Stops whoever uses the browser or the desktop, until the member lets them go on. */
  async takeOverInteraction(grantId: string): Promise<LocalDeviceInteractionStatus> {
    const operation = { case: 'takeOver', value: idOf(grantId) } as const
    const status = checkInteraction(await this.ask(operation, 'interactionStatus'), grantId)
    // `checkInteraction` allows a revision above 0 only for a direct pause, so this also proves
    // that the pause is a direct one. Its revision is what `resumeInteraction` needs later.
    ensureGrant(status.paused && status.pauseRevision > 0n)
    return status
  }

  /** Ends that very pause, and no later one. */
  async resumeInteraction(grantId: string, expectedPauseRevision: bigint): Promise<LocalDeviceInteractionStatus> {
    // Revision 0 means that there is no direct pause, so it can't be resumed and is refused before
    // the device is asked.
    ensureGrant(expectedPauseRevision >= 1n && expectedPauseRevision <= MAX_PAUSE_REVISION)
    const value = { grantId: idOf(grantId), expectedPauseRevision }
    const status = checkInteraction(await this.ask({ case: 'resumeInteraction', value }, 'interactionStatus'), grantId)
    // Only the direct pause has to be gone. `paused` may still be true in the status returned, so
    // callers should read it before they treat the thing as usable.
    ensureGrant(!status.directlyPaused && status.pauseRevision === 0n)
    return status
  }

  protected async ask<Case extends keyof Results>(operation: Operation, expected: Case): Promise<Results[Case]> {
    const { deviceResourceResult } = await this.#execute({ case: 'deviceResource', value: { operation } })
    // An answer without a device resource result leaves `answered` undefined, which then fails the
    // check below.
    const { case: answered, value } = deviceResourceResult?.result ?? {}
    ensureGrant(answered === expected)
    // The cast rests on the check above: the case is the expected one, so the value has its type.
    return value as Results[Case]
  }
}

/** The same, and lends more to one project. */
export class ProjectDeviceResources extends LocalDeviceResources {
  readonly #project: GrantedProject

  constructor(execute: ExecuteHostedAction, project: GrantedProject) {
    super(execute)
    this.#project = project
  }

  /** The device lets the member choose the thing. Nothing is lent yet. */
  async prepare(kind: DeviceResourceKind, validForMs: number, allowChanges = false): Promise<DeviceResourceReview> {
    const { projectHandle } = this.#project
    this.#project.requireCurrent()
    // The numbers are checked before the device is asked. The range of `kind` also keeps
    // `operationsOf` below within the kinds it is meant for.
    ensureGrant(kind >= 1 && kind <= 4 && Number.isInteger(validForMs) && validForMs >= 1 && validForMs <= MAX_GRANT_MS)
    const value = { projectHandle, kind, validForMs, allowChanges }
    const sent = await this.ask({ case: 'prepare', value }, 'review')
    this.#project.requireCurrent()
    const reviewed = readResourceReview(sent)
    // The review must offer exactly what was asked for. Arrays compare by identity, so both are
    // joined to text: a directory with changes must give read, list and write, in that order and
    // with nothing more.
    ensureGrant(reviewed.kind === kind && reviewed.facts.operations.join() === operationsOf(kind, allowChanges).join())
    return reviewed
  }

  /** Lends exactly what was read. */
  async confirm({ review, digest }: DeviceResourceReview): Promise<DeviceResourceGrant> {
    this.#project.requireCurrent()
    // The message is encoded anew and passes all the review checks again, together with the digest
    // the member was shown, before anything is sent.
    const canonicalReview = toBinary(LocalDeviceResourceReviewSchema, review)
    const reviewDigest = { value: digest }
    const { grantId } = readResourceReview({ canonicalReview, reviewDigest })
    // Only the grant id and the digest go to the device, not the review itself. The comparisons
    // below therefore make sure that the device lent the same review.
    const sent = await this.ask({ case: 'confirm', value: { grantId: { value: grantId }, reviewDigest } }, 'status')
    this.#project.requireCurrent()
    const grant = readResourceGrant(sent)
    ensureGrant(grant.revokedAtMs === undefined && sameBytes(grant.digest, digest))
    // The device's bytes must equal this encoding exactly, so a review that means the same but is
    // encoded otherwise is refused.
    ensureGrant(sameBytes(sent.canonicalReview, canonicalReview))
    return grant
  }
}

function idOf(grantId: string): { value: string } {
  return { value: requireIdentifier(grantId) }
}
