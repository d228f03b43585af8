import { memberOf } from '../diagnostics/thrown-values.ts'
import type { AuthFlowMethod, AuthFlowRequest } from './auth-flow-api.ts'

/** The client's side of the flow in progress, which a reload of the page must not lose. */
export interface AuthFlowRecord {
  id: string
  secret: string
  method: AuthFlowMethod
  /** Makes a repeated registration or claim the same one. */
  claimKey: string
  /** Missing when the flow was started elsewhere, and a link led here. */
  request?: AuthFlowRequest
}

export interface AuthFlowStorage {
  getItem(key: string): string | null
  setItem(key: string, value: string): void
  removeItem(key: string): void
}

export function createFlowRecord(id: string, method: AuthFlowMethod, request?: AuthFlowRequest): AuthFlowRecord {
  return {
    id,
    secret: crypto.randomUUID() + crypto.randomUUID(),
    method,
    claimKey: crypto.randomUUID(),
    ...(request && { request }),
  }
}

export interface StoredFlowRecord {
  /** Null unless a whole record is stored. */
  read(): AuthFlowRecord | null
  write(record: AuthFlowRecord | null): void
}

export function storedFlowRecord(storage: AuthFlowStorage, key: string): StoredFlowRecord {
  return {
    read: () => parseRecord(storage.getItem(key)),
    write(record) {
      if (record) storage.setItem(key, JSON.stringify(record))
      else storage.removeItem(key)
    },
  }
}

function parseRecord(text: string | null): AuthFlowRecord | null {
  let record: unknown
  try {
    record = JSON.parse(text ?? 'null')
  } catch {
    return null
  }
  const isWhole = ['id', 'secret', 'claimKey'].every((name) => {
    const value = memberOf(record, name)
    return typeof value === 'string' && value !== ''
  })
  const method = memberOf(record, 'method')
  return isWhole && (method === 'email' || method === 'google') ? (record as AuthFlowRecord) : null
}
