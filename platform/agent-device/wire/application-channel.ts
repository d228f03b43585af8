/**
 * The device's road into the application, which listens there: a line of JSON each way. The first one is the token.
 * Then the device has commands carried out, each for a run, and names the runs that the user has stopped.
 */
export type ToApplication = ApplicationCall | { stoppedRunId: string }

export interface ApplicationCall {
  id: number
  runId: string
  command: string
  payload: object
}

export type FromApplication =
  | { id: number; value: unknown }
  | { id: number; error: { code: string; message: string } }
  /**
   * The conversations for which the user has chosen the computer, and all that they have chosen, by conversation. Told
   * at the beginning, and with each change. Earlier releases know only the former.
   */
  | { computerConversationIds: readonly string[]; chosenTools?: Readonly<Record<string, readonly string[]>> }
