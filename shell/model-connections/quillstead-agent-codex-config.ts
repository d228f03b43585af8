import { trimmedText } from '@quillstead/types/untested-values'

/** Settings of the outside coding agent Codex, as it takes them. Each may fall back on another value. */

export const CODEX_SANDBOX_MODES: ReadonlySet<string> = new Set(['read-only', 'workspace-write', 'danger-full-access'])
export const CODEX_APPROVAL_POLICIES: ReadonlySet<string> = new Set(['untrusted', 'on-request', 'never'])

export function normalizeCodexSandboxMode(value: unknown, fallback?: unknown): string | null {
  return firstAllowed(CODEX_SANDBOX_MODES, value, fallback)
}

export function normalizeCodexApprovalPolicy(value: unknown, fallback?: unknown): string | null {
  return firstAllowed(CODEX_APPROVAL_POLICIES, value, fallback)
}

/** Any text will do: which efforts there are depends on the model. */
export function normalizeCodexReasoningEffort(value: unknown, fallback?: unknown): string | null {
  return trimmedText(value) || trimmedText(fallback) || null
}

/** A value that is given, but blank, asks for no order: the fallback is for missing and unusable ones. */
export function normalizeCodexSortOrder(value: unknown, fallback?: unknown): number | null {
  const usual = Number.isInteger(fallback) ? Number(fallback) : null
  if (value === undefined) return usual
  const written = typeof value === 'number' ? String(value) : value
  if (written === null || (typeof written === 'string' && !written.trim())) return null
  return typeof written === 'string' && /^-?\d+$/.test(written.trim()) ? Number(written) : usual
}

function firstAllowed(allowed: ReadonlySet<string>, ...values: unknown[]): string | null {
  return values.map(trimmedText).find((value) => allowed.has(value)) ?? null
}
