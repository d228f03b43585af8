/*
 * Hands small environments to `readBuildSettings` and checks the addresses or the error.
 */
import { expect, it } from 'vitest'
import { readBuildSettings } from './build-settings.ts'

it('talks to the service on this machine and shows the built page unless told otherwise', () => {
  // A blank value counts as unset.
  expect(readBuildSettings({ QUILLSTEAD_API_ORIGIN: ' ' })).toMatchObject({
    apiOrigin: 'http://127.0.0.1:8011',
    developmentServerUrl: null,
  })
  expect(readBuildSettings({ QUILLSTEAD_API_ORIGIN: ' https://API.quillstead.test/ ' }).apiOrigin).toBe(
    'https://api.quillstead.test',
  )
})

// The first has no scheme and can't be parsed. The second parses, but is neither http nor https.
it.each(['api.quillstead.test', 'file:///etc/hosts'])('refuses %s as an address', (value) => {
  const env = { QUILLSTEAD_API_ORIGIN: value }
  expect(() => readBuildSettings(env)).toThrow('QUILLSTEAD_API_ORIGIN is not a web address')
})
