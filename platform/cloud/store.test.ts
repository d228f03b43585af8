import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openStore } from './store.ts'

test('a damaged database is kept, and people can sign in again', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'quillstead-cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(path.join(folder, 'cloud.db'), 'this was a database once')

  const store = openStore(folder)
  expect(store.get('SELECT count(*) AS accounts FROM accounts')).toEqual({ accounts: 0 })
  store.close()

  const [kept = ''] = readdirSync(folder).filter((name) => name.includes('.damaged-'))
  expect(readFileSync(path.join(folder, kept), 'utf8')).toBe('this was a database once')
})
