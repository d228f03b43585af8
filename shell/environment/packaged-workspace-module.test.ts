/*
 * Checks how specifiers are resolved through a package's export map, against a package that exists
 * only in memory. The helper builds a set of file names and a manifest text for each call, so
 * nothing is read from disk and the cases share no changing state.
 */
import { expect, it } from 'vitest'
import { resolveNativeHostPackageModule } from './packaged-workspace-module.ts'

const NAME = '@quillstead/native-device-host'
const FOLDER = `node_modules/${NAME}`

const exports = {
  '.': { types: './index.d.ts', node: './index.js' },
  './tools/*': './src/tools/*.js',
  './*': './src/*.js',
  './*.json': { import: { default: './data/*.json' } },
  './types-only': { types: './src/types-only.js' },
  './first-wins': { node: { browser: './index.js' }, default: './index.js' },
  './up': './src/../index.js',
  './nested': './node_modules/other/index.js',
  './encoded': './src/%61.js',
  './empty': './src//a.js',
  './list': ['./index.js'],
}

function resolve(specifier: string, manifest: unknown = { name: NAME, exports }) {
  const text = typeof manifest === 'string' ? manifest : JSON.stringify(manifest)
  // The forbidden targets are listed as present, so only the rules on targets can turn them down.
  const names = [
    'package.json',
    'index.js',
    'src/a.js',
    'src/$&.js',
    'src/tools/a.js',
    'src/types-only.js',
    'data/a.json',
    'src/%61.js',
    'src//a.js',
    'src/../index.js',
    'node_modules/other/index.js',
  ]
  return resolveNativeHostPackageModule(specifier, {
    files: new Set(names.map((name) => `${FOLDER}/${name}`)),
    read: () => text,
  })
}

it.each([
  ['', 'index.js'],
  ['/a', 'src/a.js'],
  ['/$&', 'src/$&.js'],
  ['/tools/a', 'src/tools/a.js'],
  ['/a.json', 'data/a.json'],
])('finds "%s" in %s', (subpath, file) => {
  expect(resolve(NAME + subpath)).toBe(`${FOLDER}/${file}`)
})

// "/first-wins" stops at "node", which holds no usable condition, and doesn't go back to
// "default".
it.each(['/types-only', '/first-wins', '/up', '/nested', '/encoded', '/empty', '/list', '/missing', '/'])(
  'finds nothing for "%s"',
  (subpath) => {
    expect(resolve(NAME + subpath)).toBeUndefined()
  },
)

it('finds nothing without a sound manifest, and leaves other packages alone', () => {
  for (const manifest of ['{', 'null', { name: 'other', exports }, { name: NAME, exports: ['./index.js'] }]) {
    expect(resolve(NAME, manifest)).toBeUndefined()
  }
  expect(resolve('vue')).toBeNull()
  expect(resolve('@quillstead/types/topic')).toBeNull()
  expect(resolve('@quillstead/native-device-client')).toBeUndefined()
})
