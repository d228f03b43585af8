/*
 * Hashes a tree with SHA-256 only after `walkTree` has accepted it, so malformed trees throw
 * before any digest is compared.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { ensure } from './records.ts'
import { walkTree } from './tree-bytes.ts'

export function treeDigest(tree: Uint8Array): Uint8Array {
  walkTree(tree)
  return sha256(tree)
}

export function checkTree(tree: Uint8Array, digest: Uint8Array): void {
  ensure(sameBytes(treeDigest(tree), digest), 'a tree has another digest')
}
