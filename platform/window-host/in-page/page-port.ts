/** What passes between the page's own world and the isolated one, over a port that only these two hold. */
export type FromPage =
  | [kind: 'invoke', id: number, channel: string, args: unknown[]]
  | [kind: 'send', channel: string, args: unknown[]]
  | [kind: 'window-wanted', url: string]

export type ToPage =
  | [kind: 'answer', id: number, succeeded: boolean, value: unknown]
  | [kind: 'event', channel: string, payload: unknown]

/** Dispatched once, while no script of the page has run yet. */
export const PORT_EVENT = 'window-host-port'
