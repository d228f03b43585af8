import * as v from 'valibot'
import { checkRecord, INVALID_RESPONSE, sha256 } from './record-rules.ts'

/** What is published of a component for one kind of device. */
export interface NativeMaterialReceipt {
  readonly componentId: string
  readonly artifactContract: string
  readonly version: string
  readonly archiveSha256: string
  /** Of a bundle that the device tests by itself. */
  readonly bundleSha256?: string
}

export function decodeNativeMaterial(data: unknown): NativeMaterialReceipt {
  const material = checkRecord(nativeMaterial, data)
  const { artifact_contract: artifactContract, bundle_sha256: bundleSha256 } = material
  // Only such a bundle has a digest of its own, and none is without it.
  if ((artifactContract === COMPONENT_BUNDLE) !== Boolean(bundleSha256)) throw new Error(INVALID_RESPONSE)
  return {
    componentId: material.component_id,
    artifactContract,
    version: material.version,
    archiveSha256: material.archive_sha256,
    ...(bundleSha256 && { bundleSha256 }),
  }
}

const COMPONENT_BUNDLE = 'quillstead.component-bundle.v1'
const nativeMaterial = v.object({
  component_id: v.string(),
  artifact_contract: v.string(),
  version: v.string(),
  archive_sha256: sha256,
  bundle_sha256: v.nullish(sha256),
})
