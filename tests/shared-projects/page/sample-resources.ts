/*
 * Builds grants of device resources for the drawn project, in the states running, expired and
 * revoked. `grant` wraps what `facts` makes in a review and adds the fields of the local record.
 * Times are relative to the clock, while ids and the digest are fixed.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  DeviceResourceKind as Kind,
  DeviceResourceOperation as Operation,
  HostedDeviceResourceFactsSchema,
} from '@quillstead/agent-protocol/hosted_device_resource'
import { LocalDeviceResourceReviewSchema } from '@quillstead/agent-protocol/local_device_resource'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { DeviceResourceGrant } from '../../../renderer/features/shared-projects/hosted/lending/local-device-resources.ts'

/** What the members of the drawn project lend to it. */

const HOUR = 3_600_000
/**
 * Multiplying changes the first group of the id: number 1 gives 10206c40, and number 0 gives
 * 0e8394a0 with its padding. Up to 149 the product fits into eight digits.
 */
export const uuid = (number: number) =>
  `${(0x19cd7a0 * (number + 9)).toString(16).padStart(8, '0')}-52bd-7f10-8c3e-6a9d04e7b300`
export const id = (number: number) => ({ value: uuid(number) })
export const DIGEST = { value: new Uint8Array(32).fill(7) }

/**
 * A kind that is missing here gets facts without operations.
 */
const OPERATIONS: Partial<Record<Kind, Operation[]>> = {
  [Kind.FILE]: [Operation.READ],
  [Kind.DIRECTORY]: [Operation.READ, Operation.LIST],
  [Kind.BROWSER_PROFILE]: [Operation.OBSERVE_BROWSER, Operation.CONTROL_BROWSER],
  [Kind.DESKTOP]: [Operation.OBSERVE_DESKTOP],
}

export function facts(number: number, kind: Kind, validUntilMs = Date.now() + HOUR) {
  return create(HostedDeviceResourceFactsSchema, {
    schemaVersion: 1,
    resource: { kind, resourceId: id(number), deviceId: id(80), ownerPrincipalId: id(81), bindingDigest: DIGEST },
    grantId: id(number),
    beneficiary: { projectId: id(82), workspaceId: id(83) },
    operations: OPERATIONS[kind],
    validUntil: timestampFromMs(validUntilMs),
  } satisfies MessageInitShape<typeof HostedDeviceResourceFactsSchema>)
}

export function grant(
  number: number,
  kind: Kind,
  resourceDisplayName: string,
  changes: Partial<DeviceResourceGrant> = {},
): DeviceResourceGrant {
  // Taken out of `changes` first because the end is written twice, as a timestamp in the facts and
  // as milliseconds on the grant. Other changes reach only the outer grant.
  const { validUntilMs = Date.now() + HOUR } = changes
  const given = facts(number, kind, validUntilMs)
  return {
    review: create(LocalDeviceResourceReviewSchema, { schemaVersion: 1, facts: given, resourceDisplayName }),
    facts: given,
    digest: DIGEST.value,
    grantId: uuid(number),
    kind,
    validUntilMs,
    revision: 1n,
    confirmedAtMs: Date.now(),
    ...changes,
  }
}

/**
 * The clock is read when the module loads. The first two grants run for an hour from then, the
 * third ended an hour before, and the fourth was taken back while it still had time left.
 */
export const GRANTS: readonly DeviceResourceGrant[] = [
  grant(1, Kind.DIRECTORY, 'Photos of the yard'),
  grant(2, Kind.DESKTOP, 'Desktop'),
  grant(3, Kind.FILE, 'Budget 2026.xlsx', { validUntilMs: Date.now() - HOUR }),
  grant(4, Kind.FILE, 'Programme.md', { revision: 2n, revokedAtMs: Date.now() }),
]
