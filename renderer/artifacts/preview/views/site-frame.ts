/**
 * What a frame needs that shows a living page. It has the origin of its address, and nothing of ours: it opens no
 * windows and questions, saves no files, and takes the keyboard from nobody.
 */
export const SITE_FRAME = {
  sandbox: 'allow-scripts allow-same-origin allow-forms',
  allow: "focus-without-user-activation 'none'",
  referrerpolicy: 'no-referrer',
} as const
