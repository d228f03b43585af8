/*
 * Builds artifact records and throwaway folders for tests, with fixed ids and times so that the
 * same text and options give equal records. Hash, byte length and content id are all worked out
 * from the encoded text, so a record agrees with the bytes returned beside it. The deck variant
 * passes other defaults through the same builder.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import type { ProductArtifact } from '@quillstead/types/artifacts'
import { onTestFinished } from 'vitest'

export const ARTIFACT_ID = '11111111-1111-4111-8111-111111111111'
export const CONVERSATION_ID = '22222222-2222-4222-8222-222222222222'
export const WORKSPACE_ID = '33333333-3333-4333-8333-333333333333'

/** An artifact with that text as its content. */
export function testArtifact(
  text: string,
  { media_type = 'text/markdown', version = '1', ...change }: Partial<ProductArtifact> & Partial<TestVersion> = {},
): { artifact: ProductArtifact; bytes: Uint8Array } {
  const bytes = new TextEncoder().encode(text)
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  // Keeps the shape of a UUID by turning each non-digit of the hash into 0: a hash that begins
  // a1b2c3d4e5f6 ends the id in 010203040506. Equal texts share a content id.
  const content_id = `44444444-4444-4444-8444-${sha256.replace(/\D/g, '0').slice(0, 12)}`
  // The remaining overrides are spread last, so a given current_version_view replaces the whole
  // view built here.
  const artifact: ProductArtifact = {
    artifact_id: ARTIFACT_ID,
    conversation_id: CONVERSATION_ID,
    origin: 'runtime',
    kind: 'file',
    lifecycle: 'published',
    current_version: version,
    title: 'Plan',
    created_at: '2026-01-01T00:00:00.000Z',
    updated_at: '2026-01-01T00:00:00.000Z',
    current_version_view: {
      artifact_version_id: `55555555-5555-4555-8555-${version.padStart(12, '0')}`,
      artifact_id: ARTIFACT_ID,
      version,
      content_ref: { content_id, media_type, byte_length: String(bytes.length), sha256 },
      dependency_refs: [],
      content_hash: sha256,
      committed_at: '2026-01-01T00:00:00.000Z',
    },
    ...change,
  }
  return { artifact, bytes }
}

interface TestVersion {
  media_type: string
  version: string
}

export function testDeck(text: string, version = '1') {
  return testArtifact(text, { kind: 'presentation', title: 'Deck', media_type: PPTX_MEDIA_TYPE, version })
}

/** Gone after the test. */
export function testFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'artifacts-'))
  // Registers with the running test, so the folder has to be asked for inside one.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
