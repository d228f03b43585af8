import { ASKING_SITE_SANDBOX, SITE_SANDBOX } from '@quillstead/types/site-rules'

/**
 * What a frame needs that shows a living page. It has the origin of its address, and nothing of ours: it opens no
 * windows and questions, saves no files, and takes the keyboard from nobody.
 */
export const SITE_FRAME = {
  sandbox: SITE_SANDBOX,
  allow: "focus-without-user-activation 'none'",
  referrerpolicy: 'no-referrer',
} as const

/** For sites on this computer: once the user has pressed something there, they may also ask, print and copy. */
export const LOCAL_SITE_FRAME = {
  ...SITE_FRAME,
  sandbox: ASKING_SITE_SANDBOX,
  allow: `${SITE_FRAME.allow}; clipboard-write`,
} as const
