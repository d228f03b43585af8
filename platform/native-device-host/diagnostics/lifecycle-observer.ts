/*
 * Turns four application events into diagnostic records and hands back one function that ends all
 * the subscriptions.
 */
import type { RecordDiagnostic } from './diagnostic-event.ts'

export interface ObservedApplication {
  /**
   * Answers the function that removes this listener.
   */
  on(event: 'second-instance' | 'activate' | 'all-windows-closed' | 'before-quit', listener: () => void): () => void
}

/** Records what happens to the application as a whole. Answers how to stop. */
export function observeApplicationLifecycle(app: ObservedApplication, record: RecordDiagnostic): () => void {
  // The outer call fixes the stage; the inner function is the listener and records at each event.
  const noted = (stage: string) => () => record({ scope: 'process', event: 'app_lifecycle', stage, phase: 'ready' })
  const stops = [
    app.on('second-instance', noted('second_launch')),
    app.on('activate', noted('activated')),
    app.on('all-windows-closed', noted('windows_closed')),
    app.on('before-quit', noted('quit_requested')),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}
