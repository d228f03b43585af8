import { access, mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { isJsonObject } from '@quillstead/types/json-object'

/**
 * What is known of one version that was put into a user's folder, or was about to be. Only after an interruption does
 * it tell what is left to do; what the version holds is the device's knowledge alone.
 */
export interface DeliveryReceipt {
  /** The real path of the folder. */
  root: string
  fileName: string
  sha256: string
  status: 'pending' | 'delivered'
  /** Written down before the file is made, so that nothing of ours stays in the user's folder. */
  temporaryFileName?: string
}

export async function readReceipt(
  receiptPath: string,
  expected: Pick<DeliveryReceipt, 'root' | 'sha256'>,
): Promise<DeliveryReceipt | null> {
  let text: string
  try {
    text = await readFile(receiptPath, 'utf8')
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null
    throw error
  }
  const receipt: unknown = JSON.parse(text)
  const isOurs = isReceipt(receipt) && receipt.sha256 === expected.sha256
  if (isOurs && (receipt.root === expected.root || (await hasMoved(receipt.root)))) {
    return { ...receipt, root: expected.root }
  }
  throw deliveryFailure('ARTIFACT_WORKSPACE_RECEIPT_CONFLICT')
}

/** A folder that the user has moved took its files along. */
async function hasMoved(root: string): Promise<boolean> {
  const isGone = (error: unknown) => hasCode(error, 'ENOENT', 'ENOTDIR')
  return typeof root === 'string' && access(root).then(() => false, isGone)
}

export async function writeReceipt(receiptPath: string, receipt: DeliveryReceipt): Promise<void> {
  await mkdir(path.dirname(receiptPath), { recursive: true, mode: 0o700 })
  const { root, fileName, sha256, status, temporaryFileName } = receipt
  const text = JSON.stringify({ root, fileName, sha256, status, temporaryFileName })
  await replaceFile(receiptPath, text, { mode: 0o600 })
}

/** A name that stays in its folder. */
export function isBareName(name: unknown): name is string {
  return typeof name === 'string' && !['', '.', '..'].includes(name) && !/[/\\\0]/.test(name)
}

/** Its message is its code. */
export function deliveryFailure(code: string): Error {
  return Object.assign(new Error(code), { code })
}

function isReceipt(value: unknown): value is DeliveryReceipt {
  if (!isJsonObject(value)) return false
  const { fileName, status, temporaryFileName } = value
  const isTemporary =
    typeof temporaryFileName === 'string' && /^\.quillstead-[\da-f-]{36}\.tmp$/.test(temporaryFileName)
  return (
    isBareName(fileName) &&
    (status === 'pending' || status === 'delivered') &&
    (temporaryFileName === undefined || isTemporary)
  )
}
