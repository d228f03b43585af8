/*
 * Writes each component into a repository of its own in the temporary folder and expects one
 * fault, or none where the row says that it is fine. The rows cover a ">" within a value, a
 * sandbox that is bound or gives the own origin back, addresses made by script, and frames made by
 * script.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { checkFrames } from './frames.ts'

test.each([
  ['<iframe :srcdoc="page" @load="() => a > b" />', false],
  ['<iframe :srcdoc="page" sandbox="allow-scripts allow-same-origin" />', false],
  ['<iframe :srcdoc="page" :sandbox="rights" />', false],
  ['<iframe sandbox="allow-scripts" :srcdoc="page" />', true],
  ['<iframe :srcdoc="page" sandbox />', true],
  ['<iframe :src="previewUrl" />', true],
  ['<iframe :src="url" /><script setup>const url = URL.createObjectURL(file)</script>', false],
  ["<script setup>document.createElement('iframe')</script>", false],
])('a frame that could reach the bridge is found: %s', (component, isFine) => {
  const root = mkdtempSync(path.join(tmpdir(), 'frames-'))
  // Registered before anything is checked, so the folder also goes when the test fails.
  onTestFinished(() => rmSync(root, { recursive: true }))
  mkdirSync(path.join(root, 'renderer'))
  writeFileSync(path.join(root, 'renderer/Preview.vue'), component)
  expect(checkFrames(root)).toHaveLength(isFine ? 0 : 1)
})
