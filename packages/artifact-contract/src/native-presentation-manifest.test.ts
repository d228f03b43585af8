/*
 * Checks the manifest decoder and the strict JSON reader beneath it. Most cases start from the
 * fixture's valid presentation, which a callback may alter before bytes and version are made from
 * it. The digests thus still fit, and a refusal comes from the rule under test. The JSON cases go
 * straight to the parser with short texts.
 */
import { expect, test } from 'vitest'
import { parseBoundedJson } from './bounded-json.ts'
import { decodeRuntimeOfficePresentationManifest, parseOfficeJson } from './native-presentation-manifest.ts'
import { ContentShelf, nativePresentation, type LooseDocument as Manifest } from './presentations.fixture.ts'

test('reads the manifest of a version, and names each content once', async () => {
  // The asset `again` has its own id but shares the content of assets[3]. That is allowed, and
  // since contents are registered by content_id, it adds nothing to the dependencies.
  const { bytes, version, manifest } = await nativePresentation(new ContentShelf(), ({ assets }) => {
    assets.push({ id: 'again', role: 'image', content: assets[3].content })
  })
  const decoded = await decodeRuntimeOfficePresentationManifest(bytes, version)
  expect(decoded).toMatchObject({ title: 'Plans', presentation: manifest.assets[1]?.content, artifactVersion: '3' })
  expect(decoded.pages.map(({ image }) => image)).toEqual([manifest.assets[3]?.content, manifest.assets[4]?.content])
  expect(decoded.dependencies).toEqual(version.dependency_refs)
  expect(decoded.dependencies).toHaveLength(6)
})

/**
 * Each entry holds a name, a change and a part of the expected message. A change has to get past
 * all checks that run before the one it aims at: the pass of the wrong test brings evidence and a
 * basis, or it would be refused earlier for lacking them.
 */
const faults: [string, (manifest: Manifest) => void, string][] = [
  ['a length as a number', ({ bundle }) => (bundle.byte_length = 2), 'byte_length must be a Unicode string'],
  ['an empty bundle', ({ bundle }) => (bundle.byte_length = '0'), 'required content has invalid media or length'],
  ['an unknown key', (manifest) => (manifest.extra = 1), 'manifest has unknown fields'],
  ['a missing key', (manifest) => delete manifest.claims, 'manifest is missing fields'],
  ['a title of blanks', (manifest) => (manifest.title = '\u0085 '), 'title has invalid length'],
  ['four claims', ({ claims }) => claims.pop(), 'claims has invalid coverage'],
  ['a claim twice', ({ claims }) => (claims[1].kind = 'structure'), 'duplicate or incorrectly bound claim'],
  ['a claim without a reason', ({ claims }) => delete claims[0].reason, 'claim.reason must be a Unicode string'],
  ['a pass without evidence', ({ claims }) => (claims[0].status = 'passed'), 'claim requires evidence and basis'],
  [
    'a pass of the wrong test',
    ({ claims }) => Object.assign(claims[4], { status: 'passed', basis: 'roundtrip', evidenceAssetIds: ['quality'] }),
    'requires an application test',
  ],
  ['a picture twice', ({ pages }) => (pages[1].image_asset_id = 'picture-1'), 'duplicate page or preview asset'],
  ['the bundle as asset', ({ assets, bundle }) => (assets[3].content = bundle), 'bundle used as asset'],
  [
    'more than 512 MiB',
    ({ assets }) => {
      // Each asset stays within the limit for one content and has a fresh content_id, so only the
      // sum can fail: 5 × 128 MiB is 640 MiB.
      for (const index of [0, 1, 2, 3, 4]) {
        assets.push({
          id: `big-${index}`,
          role: 'other',
          content: { ...assets[3].content, content_id: uuid(90 + index), byte_length: String(128 * 1024 * 1024) },
        })
      }
    },
    'aggregate asset limit exceeded',
  ],
  ['another version', (manifest) => (manifest.artifact_version = '4'), 'belongs to another Artifact version'],
]

test.each(faults)('refuses %s', async (_name, change, detail) => {
  const { bytes, version } = await nativePresentation(new ContentShelf(), change)
  await expect(decodeRuntimeOfficePresentationManifest(bytes, version)).rejects.toThrow(detail)
})

test('refuses contents that the version lists in another order, and other bytes', async () => {
  const { bytes, version } = await nativePresentation(new ContentShelf())
  // The contents are the same, but they are compared position by position.
  const reversed = { ...version, dependency_refs: version.dependency_refs.toReversed() }
  await expect(decodeRuntimeOfficePresentationManifest(bytes, reversed)).rejects.toThrow('dependencies differ')
  // Only the last byte changes. The length still fits the version's record, so the digest has to
  // catch it.
  const changed = bytes.with(bytes.length - 1, 32)
  await expect(decodeRuntimeOfficePresentationManifest(changed, version)).rejects.toThrow('SHA-256 mismatch')
})

test('takes only JSON that is without doubt', () => {
  const accepted = ['{"a":[1,{"b":"\\u00e9 \\" ]"}]} ', '[[]]', ' null']
  for (const text of accepted) expect(parseOfficeJson(text)).toEqual(JSON.parse(text))
  // Without the extra check for numbers, the parser itself takes signs, fractions and exponents.
  expect(parseBoundedJson('-1.5e3', 0)).toBe(-1500)

  const refused: [string, string][] = [
    ['{"a":1,"\\u0061":2}', 'duplicate field'],
    ['[1,]', 'invalid scalar'],
    ['{"a":1,}', 'expected string'],
    ['[1 2]', 'expected separator'],
    ['{"a" 1}', 'expected colon'],
    ['"a', 'unterminated string'],
    ['"\\ud800"', 'invalid Unicode string'],
    ['1 1', 'trailing data'],
    ['\ufeff1', 'invalid scalar'],
    ['1.0', 'invalid manifest integer'],
    ['-1', 'invalid manifest integer'],
    ['9007199254740992', 'invalid manifest integer'],
    [`${'['.repeat(18)}${']'.repeat(18)}`, 'nesting exceeds contract'],
  ]
  for (const [text, detail] of refused) {
    expect(() => parseOfficeJson(text), text).toThrow(
      `Invalid native presentation manifest: Invalid JSON document: ${detail}`,
    )
  }
  // The outermost array counts as depth 0, so 17 levels fit a limit of 16 and 18 do not.
  expect(parseOfficeJson(`${'['.repeat(17)}${']'.repeat(17)}`)).toBeDefined()
})

function uuid(number: number): string {
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
}
