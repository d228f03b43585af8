/** What any tool may answer, and what no conversation may suffer from. */
export const HOSTILE_RESULTS: readonly [name: string, value: unknown][] = [
  ['100,000 levels', JSON.parse('['.repeat(100_000) + ']'.repeat(100_000))],
  ['100,000 levels in an object', { data: JSON.parse('{"data":'.repeat(100_000) + '1' + '}'.repeat(100_000)) }],
  ['one line of 96 kB', { content: 'a'.repeat(96 * 1024), line_start: 1, stdout: ' '.repeat(96 * 1024) + 'a' }],
  ['one line in two scripts', { content: '木 a'.repeat(16 * 1024), line_start: 1, stdout: '木 a'.repeat(16 * 1024) }],
  ['a script', { text: '<img src=x onerror=alert(1)><script>alert(1)</script>' }],
  ['half an emoji', { text: `${'a'.repeat(1599)}😀b`, title: '\uD83D' }],
  [
    'names of the language',
    { status: 'constructor', constructor: '__proto__', items: [{ title: 'toString', status: 'valueOf' }] },
  ],
  ['lists in place of texts', { status: [[]], path: [], content: {}, items: {}, exit_code: [[[]]], title: [['a']] }],
]
