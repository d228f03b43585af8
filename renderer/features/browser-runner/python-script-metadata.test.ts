/*
 * Tests how script metadata is read and how an environment spec is checked. `block` wraps lines in
 * an opening and a closing line, and the tables pair a source with the expected result or message.
 */
import { expect, test } from 'vitest'
import { readPythonScriptMetadata, validatePythonEnvironmentSpec } from './python-script-metadata.ts'

const block = (...lines: string[]) => ['# /// script', ...lines, '# ///'].join('\n')

// In the case with other line endings, the closing line has blanks after it and the `tool.x` table
// is ignored.
test.each([
  ['none', 'print(1)', undefined],
  ['of another type', '# /// pyproject\n# name = "a"\n# ///', undefined],
  ['an empty block', block(), { requirements: [] }],
  [
    'both fields, among others, with lines of another system',
    `import os\r\n${block('# requires-python = ">=3.11"', '# dependencies = [', '#   "rich[all]>=13,<14",', '# ]', '#', '# [tool.x]', '# a = 1').replaceAll('\n', '\r\n')} \t\r\nprint(1)`,
    { requirements: ['rich[all]>=13,<14'], requiresPython: '>=3.11' },
  ],
  ['the first closing line ends it', `${block()}\n# not toml\n# ///`, { requirements: [] }],
])('reads the metadata of a script: %s', (_case, source, expected) => {
  expect(readPythonScriptMetadata(source)).toEqual(expected)
})

// An opening line with a blank after it counts as an opening but starts no block, hence "not
// closed"; after a complete block it counts as a second one. The long comment has 16,386
// characters with its `# `, two over the limit.
test.each([
  ['# /// script', 'Python script metadata is not closed.'],
  ['# /// script \n# ///', 'Python script metadata is not closed.'],
  ['# /// script\nprint(1)\n# ///', 'Python script metadata is not closed.'],
  [`${block()}\n\n${block()}`, 'Declare one bounded PEP 723 script metadata block.'],
  [`${block()}\n# /// script  `, 'Declare one bounded PEP 723 script metadata block.'],
  [block(`# ${'a'.repeat(16_384)}`), 'Declare one bounded PEP 723 script metadata block.'],
  [block('# dependencies = ['), 'Python script metadata must be valid TOML.'],
  [block('# requires-python = "3 or so"'), 'requires-python must be a Python version specifier.'],
  [block('# dependencies = "rich"'), /at most 32 package requirements/],
  [block('# dependencies = ["./local"]'), /at most 32 package requirements/],
  [block('# dependencies = ["a @ https://example.com/a.whl"]'), /at most 32 package requirements/],
])('refuses what no environment could be made of: %j', (source, message) => {
  // The package cases fail for different reasons: a string in place of a list, a leading dot, and
  // the characters of an address.
  expect(() => readPythonScriptMetadata(source)).toThrow(message)
})

test('an environment takes 32 packages at most', () => {
  const requirements = Array<string>(33).fill('rich')
  expect(() => validatePythonEnvironmentSpec({ requirements })).toThrow(/bounded public-index/)
  expect(() => validatePythonEnvironmentSpec({ requirements: ['a'], requiresPython: '>=3;' })).toThrow(/bounded/)
  // Without its first entry the list has exactly 32, which still passes.
  validatePythonEnvironmentSpec({ requirements: requirements.slice(1), requiresPython: '>=3.11, <4' })
})
