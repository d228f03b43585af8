/** Every scheme of the shell behaves like the web: URLs with host and path, a secure origin, fetch and CORS. */
const WEB_PRIVILEGES = Object.freeze({ standard: true, secure: true, supportFetchAPI: true, corsEnabled: true })

/** The "tavel" schemes stand in URLs that earlier releases stored. */
export const QUILLSTEAD_PRIVILEGED_SCHEMES = Object.freeze(
  [
    'quillstead',
    'quillstead-attachment',
    'quillstead-avatar',
    'quillstead-preview',
    'quillstead-presentation',
    'tavel',
    'tavel-attachment',
    'tavel-avatar',
    'tavel-preview',
  ].map((scheme) => Object.freeze({ scheme, privileges: WEB_PRIVILEGES })),
)
