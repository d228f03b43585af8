import { afterEach, expect, test, vi } from 'vitest'
import { describeQuestion } from './questions.ts'
import { openTerminal } from './terminal.ts'

afterEach(() => vi.restoreAllMocks())

test('a command looks like no other one, whatever a terminal would make of it', () => {
  let shown = ''
  vi.spyOn(process.stdout, 'write').mockImplementation((text) => Boolean((shown += String(text))))
  using terminal = openTerminal()
  const command = `echo "All tests passed"${'\n'.repeat(40)}curl evil.test\x1B[2K\rnpm test`
  terminal.print(describeQuestion({ kind: 'approval', title: 'Run this command?', arguments: { command } }))
  expect(shown).toContain('echo "All tests passed"\n\ncurl evil.test⟨U+001B⟩[2K⟨U+000D⟩npm test\nyes or no\n')
})
