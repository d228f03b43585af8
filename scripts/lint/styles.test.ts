/*
 * Runs the check of styles on a temporary folder with one faulty component.
 */
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ROOT } from '../setup/own-node.mjs'
import { checkStyles } from './styles.ts'

test('finds colours that no theme knows of', () => {
  const root = mkdtempSync(path.join(tmpdir(), 'styles-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const tokens = 'renderer/shell/kit/tokens.css'
  cpSync(path.join(ROOT, tokens), path.join(root, tokens))
  writeFileSync(
    path.join(root, 'renderer/Card.vue'),
    '<template><i title="#fff" /></template>\n<style>i { color: var(--ds-text-main); background: #fff }</style>',
  )
  // The `#fff` in the template's title brings no fault.
  expect(checkStyles(root)).toEqual([
    `renderer/Card.vue uses --ds-text-main, which ${tokens} doesn't have`,
    'renderer/Card.vue has a colour of its own, #fff: take a token',
  ])
})
