import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'

/** In its own words if it's an error, else in those of whoever met it. */
export function failureText(error: unknown, otherwise: string): string {
  return (error instanceof Error && messageOf(error)) || otherwise
}

/** `source` names the section. */
export function tellFailure(error: unknown, otherwise: string, source: string): void {
  clientFeedback.toast({ level: 'error', content: failureText(error, otherwise), source })
}
