import { expect, test } from 'vitest'
import { isPublicAddress } from './public-addresses.ts'

test.each([
  ['93.184.216.34', true],
  ['2606:2800:220:1::1', true],
  ['198.18.0.7', true],
  ['64:ff9b::5db8:d822', true],
  ['64:ff9b::7f00:1', false],
  ['64:ff9b::c0a8:1', false],
  ['::ffff:127.0.0.1', false],
  ['192.168.0.1', false],
  ['fe80::1', false],
])('%s leads to the open internet: %s', (address, isPublic) => expect(isPublicAddress(address)).toBe(isPublic))
